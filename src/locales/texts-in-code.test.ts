import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { type CodeText, readCodeTexts } from '../../scripts/code-texts.ts'
import { ENGLISH_CATALOG } from './catalog-order.ts'
import './english-texts.ts'
import { translate } from './translate.ts'

// Files and folders whose German nobody is shown as an interface text: word lists, samples, labels of platforms.
const notShown = [
  'server/publishing/copy/copy-hashtags.ts',
  'server/assistant/assistant-prompt.ts',
  'server/assistant/offline-turn.ts',
  'server/writing/offline-texts.ts',
  'server/brand-website/stub-brand-profile.ts',
  'server/planning/automations/offline-texts.ts',
  'server/planning/automations/topics.ts',
  'server/remix/keyword-plan.ts',
  'server/remix/remix-stub.ts',
  'src/app/dev/',
  'src/models/core/sentence-ends.ts',
  'src/models/creator/editorial-lexicon.ts',
  'src/models/creator/idea-contents.ts',
  'src/models/creator/idea-language.ts',
  'src/models/creator/idea-questions.ts',
  'src/models/creator/idea-subjects.ts',
  'src/models/design-check/call-to-action.ts',
  'src/models/language/content-language.ts',
  'src/models/language/detect-language.ts',
  'src/models/navigation/start-intent.ts',
  'src/models/references/breakdown-labels.ts',
  'src/models/slide/text-budget.ts',
  'src/models/starter/basic-templates.ts',
  'src/models/starter/premium/',
  'src/models/starter/starter-formats.ts',
  'src/models/workspace/workspaces.ts',
  'src/models/discover/topic-words.ts',
  'server/research/similar-topics.ts',
  'src/models/research/query-plans.ts',
  'src/models/video/captions/polish-words.ts',
  'src/models/research/relevance.ts',
  'src/screens/help/guide-words.ts',
  'desktop/contract/contract.ts',
  'desktop/publisher/page/',
  'desktop/publisher/sound/sound-topics.ts',
  'desktop/publisher/sound/tiktok-sound-plan.ts',
]

/** Names and marks that read the same in every language. */
const sameEverywhere = new Set([
  'Radarez',
  'Zavudad',
  'esc',
  'chrome://extensions',
  'EN',
  'DE',
  'Aa',
  'BPM',
  'MB',
  'SRT',
  ' fps',
  'MIT License',
  'Radarez – ',
  ' (Hex)',
  'Switch to German',
  'name.bsky.social',
  'xxxx-xxxx-xxxx-xxxx',
  'https://www.pinterest.com/name/board/',
  '{ "accounts": [], "posts": [] }',
])

const german =
  /[äöüßÄÖÜ„]|\b(maximal|viele|unbekannt\w*|und|oder|nicht|wird|werden|wurde|der|das|dein|deine|bitte|kein|keine|mit|eine|einen|ist|auf|noch|zum|zur|bei|aus)\b/i
const root = fileURLToPath(new URL('../..', import.meta.url))
const knownTexts = Object.keys(ENGLISH_CATALOG).join('\n')

/** Whether the text, with something in its gaps, reaches people in English. */
function isKnown(pieces: string[]): boolean {
  if (pieces.length === 1) return Object.hasOwn(ENGLISH_CATALOG, pieces[0] ?? '')
  const text = pieces.join('a.b')
  const english = translate('en', text)
  return english !== text && !german.test(english)
}

/** Texts are also built from parts; every part must then stand in a known text. */
const isPartOfKnown = (pieces: string[]) =>
  pieces.every((piece) => knownTexts.includes(piece.replaceAll('\n', ' ').trim()))

/** Where what names a thing is read by people. */
const isInterface = ({ place }: CodeText) => /^src\/(kit|features|assistant|screens|app)\//.test(place)

function hasEnglish(text: CodeText): boolean {
  const { place, pieces, usedBy } = text
  if (sameEverywhere.has(pieces.join(''))) return true
  if (usedBy === 't' || (usedBy === 'label' && isInterface(text))) return isKnown(pieces)
  if (usedBy === 'table' && place.startsWith('src/')) return isKnown(pieces) || isPartOfKnown(pieces)
  if (usedBy === 'page' && isInterface(text)) return false
  if (!german.test(pieces.join(' '))) return true
  if (usedBy === 'page') return false
  return isKnown(pieces) || (usedBy !== 'AppError' && isPartOfKnown(pieces))
}

test('every German text in the code has English (else add a row to a catalog in src/locales)', () => {
  const unknown = readCodeTexts(root)
    .filter(({ place }) => !notShown.some((path) => place.startsWith(path)))
    .filter((text) => !hasEnglish(text))
  expect(
    unknown.map(
      ({ place, pieces, usedBy }) =>
        `${place}  ${pieces.join('{…}')}${usedBy === 'page' ? '  (not passed to t)' : ''}`,
    ),
  ).toEqual([])
})
