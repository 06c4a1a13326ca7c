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
