/** Where people get what connects a further channel, and where they allow it. Both open in their own browser. */
export const CHANNEL_PAGES = {
  bluesky: { portal: 'https://bsky.app/settings/app-passwords' },
  pinterest: {
    portal: 'https://developers.pinterest.com/apps/',
    signIn: 'https://www.pinterest.com/oauth/',
  },
  linkedin: {
    portal: 'https://www.linkedin.com/developers/apps/new',
    signIn: 'https://www.linkedin.com/oauth/v2/authorization',
  },
} as const

interface ChannelAccount {
  accountId?: string | null
  handle?: string | null
}

/** Where people see what stands in their own account; empty where that is not known. */
export function ownPostsPage(channel: string, { accountId, handle }: ChannelAccount): string {
  switch (channel) {
    case 'youtube':
      return accountId ? `https://studio.youtube.com/channel/${accountId}/videos/short` : ''
    case 'bluesky':
      return accountId ? `https://bsky.app/profile/${accountId}` : ''
    case 'pinterest':
      return handle ? `https://www.pinterest.com/${handle}/_created/` : ''
    case 'linkedin':
      return 'https://www.linkedin.com/in/me/'
    default:
      return ''
  }
}

const ownPostsPages = [
  /^https:\/\/studio\.youtube\.com\/channel\/[\w-]{10,80}\/videos\/short$/,
  /^https:\/\/bsky\.app\/profile\/did:[\w.:%-]{1,200}$/,
  /^https:\/\/www\.pinterest\.com\/\w{1,40}\/_created\/$/,
  /^https:\/\/www\.linkedin\.com\/in\/me\/$/,
]

export const isOwnPostsPage = (address: string): boolean => ownPostsPages.some((page) => page.test(address))
