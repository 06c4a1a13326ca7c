// What AI says to whoever asks for ideas, and what the Codex program says once its sign-in was ended elsewhere.

const idea = {
  title: 'Brot',
  angle: 'Warm.',
  hook: 'Riechst du das?',
  format: 'How-to',
  recommendedSlideCount: 5,
  whyFits: 'Es ist eine Bäckerei.',
}
export const BRAND_IDEAS = JSON.stringify({
  brandSummary: 'Eine Bäckerei.',
  ideas: [1, 2, 3].map((number) => ({ ...idea, title: `Brot ${number}` })),
})

export const LOST_SIGN_IN =
  'Your access token could not be refreshed because your refresh token was already used. Please log out and sign in again.'
