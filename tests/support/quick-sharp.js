import sharp from 'sharp'

/**
 * The image library of the services that tests start. Making a post's pictures as small as they get takes six times as
 * long as writing them, and only the publisher's own tests look at how they are written.
 */
const { jpeg } = sharp.prototype
sharp.prototype.jpeg = function (options) {
  return jpeg.call(this, { ...options, mozjpeg: false })
}

export default sharp
