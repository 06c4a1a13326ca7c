/** The picture picker shows the thumbnails of this host directly. */
const pictureHost = process.env.RADAREZ_PICTURE_HOST ?? 'https://i.pinimg.com'

/** Sent with every page, picture and file of the service. */
export const contentSecurityPolicy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' ${pictureHost} data: blob:`,
  "connect-src 'self'",
  "frame-ancestors 'none'",
  "object-src 'none'",
  "base-uri 'self'",
].join('; ')
