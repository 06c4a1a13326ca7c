/** Where shops, site builders and publishing systems keep the pictures of their customers' sites. */
const sharedHosts = [
  'cdn.shopify.com',
  'images.squarespace-cdn.com',
  'static1.squarespace.com',
  'static.wixstatic.com',
  'assets.website-files.com',
  'cdn.prod.website-files.com',
  'framerusercontent.com',
  'images.ctfassets.net',
  'cdn.sanity.io',
  'images.prismic.io',
  'a.storyblok.com',
  'media.graphassets.com',
  'res.cloudinary.com',
  'imgix.net',
  'imagedelivery.net',
  'ik.imagekit.io',
  'cdn.jsdelivr.net',
  'cloudfront.net',
  'azureedge.net',
  'b-cdn.net',
  'i0.wp.com',
  'i1.wp.com',
  'i2.wp.com',
  'storage.googleapis.com',
]
const sharedSuffixes = ['co', 'com', 'org', 'net', 'ac', 'gov', 'edu', 'or', 'ne']

/** The part of a host name that somebody registered: `shop.example.co.uk` gives `example.co.uk`. */
function baseDomain(host: string): string {
  const labels = host.toLowerCase().split('.')
  const [second = '', last = ''] = labels.slice(-2)
  return labels.slice(last.length === 2 && sharedSuffixes.includes(second) ? -3 : -2).join('.')
}

/** A brand's pictures come from its own site or from a host that serves such sites, never from elsewhere. */
export function isAssetOf(asset: string, site: string): boolean {
  if (!URL.canParse(asset) || !URL.canParse(site)) return false
  const { protocol, hostname } = new URL(asset)
  return (
    protocol === 'https:' &&
    (baseDomain(hostname) === baseDomain(new URL(site).hostname) ||
      sharedHosts.some((host) => hostname === host || hostname.endsWith(`.${host}`)))
  )
}
