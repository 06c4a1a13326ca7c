/** Nobody has observed any of this: it only shows how Discover looks once there is something in it. */
const observedAt = '2026-01-05T09:00:00.000Z'

/**
 * The order matters: demoPosts takes its handles from this list by position, and both the ids and
 * the post counts of the accounts come from the index. Moving an entry gives it another id,
 * another count and another post.
 */
const creators = [
  {
    handle: 'sanfte.morgen',
    name: 'Sanfte Morgen',
    niche: 'Morgenroutinen',
    share: 86,
    views: 1_840_000,
    followers: 48_200,
  },
  {
    handle: 'ruhe.notizen',
    name: 'Ruhe-Notizen',
    niche: 'Journaling',
    share: 92,
    views: 1_260_000,
    followers: 31_900,
  },
  {
    handle: 'abend.ohne.handy',
    name: 'Abend ohne Handy',
    niche: 'Schlaf & Abend',
    share: 74,
    views: 980_000,
    followers: 22_400,
  },
  {
    handle: 'kleine.pausen',
    name: 'Kleine Pausen',
    niche: 'Morgenroutinen',
    share: 58,
    views: 415_000,
    followers: 12_700,
  },
  {
    handle: 'seite.eins',
    name: 'Seite Eins',
    niche: 'Journaling',
    share: 47,
    views: 96_000,
    followers: 8_300,
  },
  {
    handle: 'gute.nacht.liste',
    name: 'Gute-Nacht-Liste',
    niche: 'Schlaf & Abend',
    share: 35,
    views: 62_000,
    followers: 4_100,
  },
]

/**
 * Each entry belongs to the creator at the same position, so the first one goes to sanfte.morgen.
 * An entry beyond the end of creators would get an undefined handle.
 */
const posts = [
  { caption: '5 tiny habits for calmer mornings', format: 'Tipp-Liste', views: 820_000 },
  { caption: 'POV: your journal finally makes sense', format: 'POV-Story', views: 610_000 },
  { caption: 'What changed after 30 evenings offline', format: 'Vorher/Nachher', views: 455_000 },
  { caption: 'A slow morning, hour by hour', format: 'Alltagsszene', views: 240_000 },
  { caption: 'Three questions to end your day with', format: 'Zitat-Stack', views: 88_000 },
  { caption: 'Why you wake up tired', format: 'Wissen einfach erklärt', views: 51_000 },
]

/**
 * The post count grows with the position: 18 for the first account, 24 for the second and 48 for
 * the sixth.
 */
const demoAccounts = creators.map(({ handle, name, niche, share, views, followers }, index) => ({
  id: `demo-${index}`,
  handle,
  displayName: name,
  niche,
  slideshowShare: share,
  views,
  followers,
  postCount: 18 + 6 * index,
  windowDays: 0,
  source: 'demo',
  sourceUrl: null,
  observedAt,
}))

/**
 * The empty slides mean that these posts bring no pictures of their own. Ids run from demo-post-0,
 * apart from the demo-0 pattern of the accounts.
 */
const demoPosts = posts.map((post, index) => ({
  id: `demo-post-${index}`,
  ...post,
  handle: creators[index]?.handle,
  type: 'photo',
  slides: [],
  source: 'demo',
  niche: 'Morgenroutinen',
  observedAt,
}))

export const demoLibrary = { accounts: demoAccounts, posts: demoPosts }
