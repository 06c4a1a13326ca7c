import { expect, test } from 'vitest'
import { PRODUCT_LINKS } from '../../src/models/product/product-info.ts'
import { ownPostsPage } from '../../src/models/publishing/channel-pages.ts'
import {
  isAllowedBrowserUrl,
  isAllowedResearchUrl,
  isApprovedPicture,
  isProductLink,
  isPublishedPostUrl,
} from './addresses.ts'

const rules = {
  browser: isAllowedBrowserUrl,
  research: isAllowedResearchUrl,
  post: isPublishedPostUrl,
  picture: (address: string) => isApprovedPicture(address, 'http://127.0.0.1:4173'),
  product: (address: string) => isProductLink(address, ['https://release.example/', undefined]),
}

const addresses: Record<string, (keyof typeof rules)[]> = {
  'https://www.tiktok.com/search?q=tea': ['browser', 'research'],
  'https://www.tiktok.com/searching': ['browser'],
  'https://www.tiktok.com/@loma.tea/video/7300000000000000001': ['browser', 'research', 'post'],
  'https://www.tiktok.com/@loma.tea/video/7300000000000000001/more': ['browser'],
  'https://www.tiktok.com/v2/auth/authorize/?client_key=a': ['browser', 'product'],
  'https://user@www.tiktok.com/': [],
  'https://www.tiktok.com:8443/search': [],
  'http://www.tiktok.com/search': [],
  'https://www.tiktok.com.evil.example/search': [],
  'https://www.instagram.com/reel/Cx_1-a/': ['browser', 'post'],
  'https://de.pinterest.com/login': ['browser'],
  'https://www.pinterest.co.uk/pin/1/': ['browser'],
  'https://pinterest.evil.example/': [],
  'https://www.pinterest.com/pin/902/': ['browser', 'post'],
  'http://127.0.0.1:4173/publication-media/3f-a/uploads/tiktok/slide-1.jpg': ['picture'],
  'http://127.0.0.1:4174/publication-media/3f-a/1.png': [],
  'http://127.0.0.1:4173/api/state': [],
  'https://youtu.be/abcdef_-1': ['post'],
  'https://www.youtube.com/watch?v=abcdef': ['post'],
  'https://www.youtube.com/watch?list=abcdef': [],
  'https://bsky.app/profile/did:plc:abcdefghijklmnopqrstuvwx/post/3n5hqf6bpgctd': ['post'],
  'https://www.linkedin.com/feed/update/urn:li:share:7012/': ['post'],
  'https://www.linkedin.com/feed/': [],
  'https://bsky.app/settings/app-passwords': ['product'],
  'https://developers.pinterest.com/apps/': ['product'],
  'https://www.linkedin.com/oauth/v2/authorization?client_id=a&state=b': ['product'],
  'https://www.pinterest.com/oauth/?client_id=a': ['browser', 'product'],
  'https://help.openai.com/': ['product'],
  [ownPostsPage('youtube', { accountId: 'UCkaffee1234' })]: ['product'],
  [ownPostsPage('bluesky', { accountId: 'did:plc:abcdefghijklmnopqrstuvwx' })]: ['product'],
  [ownPostsPage('pinterest', { handle: 'shop' })]: ['browser', 'product'],
  [ownPostsPage('linkedin', {})]: ['product'],
  'https://release.example/': ['product'],
  [PRODUCT_LINKS.website]: ['product'],
  'https://platform.openai.com/api-keys': ['product'],
  'https://platform.openai.com/billing': [],
  'https://auth.openai.com/any/page': ['product'],
  'javascript:alert(1)': [],
  '': [],
}
for (const [address, fits] of Object.entries(addresses)) {
  test(`"${address}" is for ${fits.join(', ') || 'nothing'}`, () => {
    expect(Object.entries(rules).flatMap(([name, rule]) => (rule(address) ? [name] : []))).toEqual(fits)
  })
}
