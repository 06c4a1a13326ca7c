import { expect, test } from 'vitest'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { hasEngagementBait, isPostTitle } from '../../../src/models/publishing/post-text-rules.ts'
import { composeCaption } from '../../../src/models/publishing/publication-copy.ts'
import { publishCopyBasis, substantialChange } from './copy-basis.ts'
import { keywordHashtags, mixHashtags, youtubeTagsFor } from './copy-hashtags.ts'
import { cleanTitle, fallbackPublishCopy } from './copy-texts.ts'
import { collectHashtagEvidence } from './hashtag-evidence.ts'
import { applyPublishCopyEdit } from './publish-copy-rules.ts'
import { socialCopyTask, validateSocialCopy } from './social-copy-task.ts'

test.each([
  ['Top 5 tips 2024 #fyp viral', 'Top 5 tips'],
  ['— Das hilft wirklich.', 'Das hilft wirklich.'],
  ['[[#ff0000|Rote]] Wörter', 'Rote Wörter'],
  // No year.
  ['Was 12000 Schritte mit dir machen', 'Was 12000 Schritte mit dir machen'],
  ['Bis zu 2000 € für deine Heizung', 'Bis zu 2.000 € für deine Heizung'],
  ['How I saved $2000 in 2026', 'How I saved $2,000'],
  ['So sehen 2000 Kalorien aus', 'So sehen 2.000 Kalorien aus'],
  ['What 2000 calories look like', 'What 2,000 calories look like'],
  ['Save ₹2000 on your taxes', 'Save ₹2,000 on your taxes'],
  ['Was sich ab 2026 ändert', 'Was sich ändert'],
  ['Steuererklärung 2026: Frist bis 31.07.2026?', 'Steuererklärung: Frist?'],
])('"%s" is titled "%s"', (text, title) => {
  expect(cleanTitle(text)).toBe(title)
  expect(isPostTitle(title.padEnd(15, '!'))).toBe(true)
})

test('a long title ends between two words', () => {
  const title = cleanTitle(
    'Warum niemand über die kleinen Dinge spricht, die jeden einzelnen Morgen besser machen',
  )
  expect(title).toMatch(/\p{L}…$/u)
  expect(title.length).toBeLessThanOrEqual(70)
})

test('a title in a script without spaces never ends in half an emoji', () => {
  const title = cleanTitle(`${'朝'.repeat(68)}🥐${'朝'.repeat(20)}`)
  expect(title).toBe(`${'朝'.repeat(68)}…`)
})

test('hashtags are mixed from all lists, with two broad ones at most', () => {
  const lists = [
    ['#soup', '#WinterSoup', '#fyp'],
    ['#food', '#cozy_dinner'],
    ['#home', '#ColdDays', '#onepotmeals'],
  ]
  expect(mixHashtags(lists)).toEqual(['#soup', '#food', '#WinterSoup', '#cozy_dinner', '#ColdDays'])
  expect(mixHashtags([['#a1x', '#soup', '#food', '#home', '#cosy', '#warm', '#cold']])).toHaveLength(5)
  expect(keywordHashtags(['Suppen für den Winter', 'Suppe im Winter'], { brand: 'Café-Bar 24' })).toEqual([
    '#Winter',
    '#Suppen',
    '#CaféBar24',
  ])
  expect(keywordHashtags(['Où manger avec nous', 'Pour les enfants aussi'])).toEqual(['#manger', '#enfants'])
  expect(keywordHashtags(['Beim Bäcker gibt es unsere Torten'])).toEqual(['#Bäcker', '#Torten'])
  // A whole sentence, and a later slide that only asks for an answer.
  const asks = ['', 'Why our sourdough needs two whole days', 'Take a guess first']
  expect(keywordHashtags(asks)).toEqual(['#sourdough'])
  // A first slide that makes curious names nothing yet.
  const steps = ['', 'You need this', 'Retinol: Every night', 'Sunscreen: Every day']
  expect(keywordHashtags(steps)).toEqual(['#Sunscreen', '#Retinol', '#night'])
  // A short name says all the same what the others are about.
  expect(keywordHashtags(['Tee', 'Tee', 'Rate mal zuerst: Schreib es in die Kommentare'])).toEqual(['#Tee'])
  expect(keywordHashtags(['Yoga für Anfänger*innen'])).toEqual(['#AnfängerInnen', '#Yoga'])
  expect(keywordHashtags(['Why your bread doesn’t rise', "AND WHY IT COULDN'T BEFORE"])).toEqual([
    '#bread',
    '#rise',
  ])
  // As PDFs write it.
  expect(keywordHashtags(['Frühstück'.normalize('NFD')])).toEqual(['#Frühstück'])
  // Nobody looks for decorated letters.
  expect(keywordHashtags(['𝓑𝓮𝓼𝓽𝓮𝓻 𝐊𝐚𝐟𝐟𝐞𝐞'])).toEqual(['#Bester', '#Kaffee'])
  expect(youtubeTagsFor({ hashtags: ['#SelfCareTips'], topic: 'a, b', brand: 'Q' })).toEqual([
    'Self Care Tips',
    'a b',
  ])
})

const draft = (title: string, ...slides: string[]) =>
  ({
    title,
    brand: 'My Brand',
    slides: slides.map((text) => ({ title: text, body: '', layers: [] })),
  }) as unknown as Draft

test.each([
  { to: draft('Tipps', 'eins zwei drei vier fünf sechs sieben acht neun zehn'), reasons: [] },
  { to: draft('Tipps', 'eins zwei drei vier fünf sechs sieben acht A B'), reasons: [] },
  { to: draft('Tipps', 'eins zwei drei vier fünf sechs sieben A B C'), reasons: ['hook', 'text'] },
  {
    to: { ...draft('Tipps', 'eins zwei drei vier fünf sechs sieben acht neun zehn'), brand: 'my brand!' },
    reasons: [],
  },
  {
    to: { ...draft('Anderes Thema', 'eins zwei drei vier fünf sechs sieben acht neun zehn'), brand: 'X' },
    reasons: ['brand', 'topic'],
  },
])('changes that matter: $reasons', ({ to, reasons }) => {
  const from = draft('Tipps', 'eins zwei drei vier fünf sechs sieben acht neun zehn')
  expect(substantialChange(publishCopyBasis(from), publishCopyBasis(to)).reasons).toEqual(reasons)
})

test('a question on a slide stays one in the post text', () => {
  const slides = [
    { title: 'Oktopusse', body: '' },
    { title: 'Was stimmt?', body: 'Schau nach.' },
    { title: 'Weniger.', body: 'Drei genügen' },
    { title: 'Bis bald,', body: 'Ida' },
  ]
  const { tiktok } = fallbackPublishCopy({ ...draft('Oktopusse'), slides } as unknown as Draft)
  expect(tiktok).toBe('Oktopusse. Was stimmt? Schau nach. Weniger: Drei genügen. Bis bald: Ida.')
})

test.each(['お湯は九十三度です。', '„Weniger ist mehr.“', 'Los geht’s 👩🏽‍🍳', 'An dich,'])(
  'a slide that says "%s" gets no second end in the post text',
  (title) => {
    const slides = [{ title }, { title: '温度は？', body: title }]
    const { tiktok } = fallbackPublishCopy({ ...draft(title), slides } as unknown as Draft)
    expect(tiktok).toBe(`${title} 温度は？ ${title}`)
  },
)

test.each(['Eigene Version', 'My version', 'My version · Progress so far', 'Unbenannt'])(
  '"%s" is no name: the post is called by its first slide, and no filler goes out',
  (title) => {
    const slides = [{ title: 'Three calm corners' }, { title: 'A nook under the stairs' }]
    const copy = fallbackPublishCopy({ ...draft(title), slides } as unknown as Draft)
    expect(copy.tiktok).toBe('Three calm corners. A nook under the stairs.')
    expect(JSON.stringify(copy)).not.toMatch(/eigene|version|progress/i)
  },
)

test('slides that speak through added texts alone have a post about these', () => {
  const slides = [['Fix a flat tyre', 'in ten minutes'], ['Find the hole in a bowl of water']].map(
    (texts) => ({
      ...{ title: '', body: '' },
      layers: texts.map((text) => ({ type: 'text', text })),
    }),
  )
  const { title, tiktok } = fallbackPublishCopy({ ...draft('Unbenannt'), slides } as unknown as Draft)
  expect(title).toBe('Fix a flat tyre')
  expect(tiktok).toBe('Fix a flat tyre. Find the hole in a bowl of water.')
})

test('a post with little to say has hashtags from all its words: a shorter one would wait for its owner', () => {
  const slides = ['How to tell good butter', 'Smell it first'].map((title) => ({ title }))
  const { tiktok, hashtags } = fallbackPublishCopy({ title: '', brand: 'Loma', slides } as unknown as Draft)
  expect(composeCaption(tiktok, hashtags).length).toBeGreaterThanOrEqual(60)
})

test('what is hidden on a slide is not told in its post', () => {
  const slides = [
    {
      title: 'Red flags',
      design: { titleVisible: false },
      layers: [{ type: 'text', text: 'Fix a flat tyre' }],
    },
    { title: 'Find the hole', body: 'Now €5 off', design: { bodyOpacity: 0 } },
    { layers: [{ type: 'text', text: '@fina' }] },
  ]
  const { tiktok } = fallbackPublishCopy({ ...draft('Unbenannt'), slides } as unknown as Draft)
  expect(tiktok).toBe('Fix a flat tyre. Find the hole.')
})

test('the post of a variant says what it is about, not how it opens', () => {
  const { tiktok } = fallbackPublishCopy(
    draft('Bird calls · Question · Progress so far', 'Who sings at dawn?'),
  )
  expect(tiktok).toBe('Who sings at dawn? Bird calls.')
})

test('what its person asked for is no part of the post', () => {
  const herbs = draft('Mach was über Kräuter, bitte…', 'Herbs', 'Basil on a balcony')
  // Another idea may have been typed since, and nothing made of it.
  for (const idea of ['Mach was über Kräuter,\nbitte ohne Preise', 'Fahrräder']) {
    const texts = fallbackPublishCopy({ ...herbs, idea })
    expect(texts.tiktok).toBe('Herbs. Basil on a balcony.')
    expect(JSON.stringify(texts), 'also its title and hashtags').not.toMatch(/mach|kräuter|bitte/i)
  }
})

test('a time before the text of its slide keeps its point', () => {
  const slides = [
    { title: 'Bread' },
    { title: 'Feed it at 8 p.m.', body: 'Then rest.' },
    { title: 'Done.', body: 'Eat.' },
  ]
  const { tiktok } = fallbackPublishCopy({ ...draft('Bread'), slides } as unknown as Draft)
  expect(tiktok).toBe('Bread. Feed it at 8 p.m.: Then rest. Done: Eat.')
})

test('a ranking keeps its places, and slides that only count say nothing', () => {
  const { tiktok } = fallbackPublishCopy(
    draft('Die #1 der Zeichen', 'Die #1 der Zeichen', '#2: Gemini #stars', '#10', '1.', '#1 Leo'),
  )
  expect(tiktok).toBe('Die 1 der Zeichen. 2: Gemini. 1 Leo.')
})

test('a slide that says "Download now" holds up no post', () => {
  const birds = { ...draft('Birds', 'Birds', 'Download now', 'Wrens sing first'), brand: 'Bo' }
  const { title, tiktok } = fallbackPublishCopy(birds)
  expect(title).toBe('Birds – Bo – Wrens sing first')
  expect(tiktok).toBe('Birds. Wrens sing first.')
})

test.each([
  ['Schneide den Laib in zwei Teile, für vollen Käsegenuss', false],
  ['Teile den Tag in Blöcke: kein Wunder, dass es klappt', false],
  ['We shared our first harvest, and what a blessing it was', false],
  ['Teile dieses Wunder, und Gottes Segen ist mit dir', true],
  ['Teile diesen Segen', true],
  ['Share this blessing', true],
])('"%s" begs for reach: %s', (text, isBait) => {
  expect(hasEngagementBait(text)).toBe(isBait)
})

test('texts of an AI that are refused are told as the fault of the AI, which hears the reason', () => {
  const cause = expect.objectContaining({ message: expect.stringContaining('2–5') })
  const failure = expect.objectContaining({ message: expect.stringMatching(/^Die KI hat/), cause })
  expect(() => socialCopyTask.validate?.({ copy: {} }, {})).toThrow(failure)
})

test('an AI hears which harmless words its texts are refused for', () => {
  const told = socialCopyTask.describe({})
  for (const words of ['#1', 'download now', 'share', 'teile', 'garantiert'])
    expect(told).toContain(`"${words}"`)
})

test('a short subject of a short brand still makes a title that TikTok takes', () => {
  const yoga = { ...draft('Yoga 2026', 'Yoga 2026', '· · ·', 'Atme tief ein', 'Streck dich'), brand: 'Bo' }
  expect(fallbackPublishCopy(yoga).title).toBe('Yoga – Bo – Atme tief ein')
})

test('a slideshow without any text is named after its brand', () => {
  expect(fallbackPublishCopy(draft('', '', ''))).toEqual({
    title: 'My Brand',
    instagram: '',
    tiktok: '',
    hashtags: ['#MyBrand'],
  })
})

test('only hashtags that were seen doing well, or that fit the draft, may be used', () => {
  const posts = [
    { hashtags: ['#suppe', '#FYP'], caption: '#suppe #viral', views: 60_000, url: 'https://a.example/1' },
    { hashtags: ['selten'], views: 9999 },
    { hashtags: ['kürbis'], views: 10 },
  ]
  const { allowlist, sources } = collectHashtagEvidence(
    posts,
    { observedHashtags: ['#quelle'] },
    { title: 'Kürbis' },
  )
  expect(allowlist).toEqual(['#kürbis', '#suppe', '#viral', '#quelle'])
  expect(sources).toHaveLength(4)

  const platform = (text: string) => ({
    title: `Drei Suppen ${text}`,
    description: `Diese Suppen wärmen an kalten Tagen und sind in zehn Minuten fertig (${text}).`,
    hashtags: ['#suppe', '#kürbis'],
  })
  const answer = { instagram: platform('daheim'), tiktok: platform('unterwegs') }
  expect(validateSocialCopy(answer, allowlist).captions.tiktok).toMatch(/\n\n#suppe #kürbis$/)
  expect(() => validateSocialCopy(answer, ['#suppe', '#brot'])).toThrow('Evidenz-Pool')
})

test.each([
  [
    'a long compound',
    { hashtags: ['#Essen', '#Nahrungsmittelunverträglichkeit'] },
    /Ungültige Hashtags/,
    /2 to 30 letters/,
  ],
  ['a year', { title: 'Gute Vorsätze für 2027' }, /TikTok-Titel/, /number from 2000 to 2099/],
])('an AI whose texts are refused for %s was told so beforehand', (_case, change, refusal, told) => {
  const platform = (place: string) => ({
    title: 'Gute Vorsätze fürs Jahr',
    description: `Diese Vorsätze halten länger als bis Februar, weil sie klein genug sind (${place}).`,
    hashtags: ['#Essen', '#Vorsätze'],
  })
  const answer = { instagram: platform('daheim'), tiktok: { ...platform('unterwegs'), ...change } }
  expect(() => validateSocialCopy(answer)).toThrow(refusal)
  expect(socialCopyTask.describe({})).toMatch(told)
})

test('one description for TikTok and Instagram stays whole, also where Instagram takes less', () => {
  const text = 'Wer morgens in Ruhe Tee trinkt, hat mehr vom Tag. '.repeat(60)
  const typed = { tiktok: text, instagram: text }
  expect(applyPublishCopyEdit(null, typed, { language: 'de', fingerprint: '' })).toMatchObject(typed)
})
