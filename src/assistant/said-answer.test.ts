import { expect, test } from 'vitest'
import { wordsOfQuestion } from './asked-questions.ts'
import type { ConsentDetails } from './chat-messages.ts'
import { asksAgain, objects, saidAnswer } from './said-answer.ts'

const change = { kind: 'change' as const, name: 'Nie wieder nein', changes: [] }
const questions = {
  remove: { kind: 'remove-slide', slide: 3 },
  pause: { ...change, title: 'Automation „{name}“ pausieren?', ends: true },
  post: { kind: 'autopilot', name: 'Tipps', channels: ['TikTok', 'Instagram'], times: [], brand: '' },
  pictures: { ...change, title: 'Neue KI-Bilder machen?' },
  plan: { kind: 'storyboard', why: '', changes: [] },
} satisfies Record<string, ConsentDetails>
const english: Record<string, string> = {
  'Ja, automatisch posten': 'Yes, post automatically',
  'Nein, erst freigeben': 'No, approve first',
}
const all = Object.keys(questions) as (keyof typeof questions)[]

// A wrong yes posts, pays or deletes. Whatever isn't clear only leads to another question.
test.each([
  [
    all,
    'yes',
    `Ja!|jo|Jaaa bitte|na klar|klar doch|mach|ja, tu das|Passt|ok|in Ordnung|Auf jeden Fall|einverstanden|sehr gerne|ja danke|👍
    ja gerne, mach das|Ja super, so machen wir das|yes please|sure thing|go ahead|Yep, do it|jop|okey|ja gut|ist ok|ja, dann mach|jawohl|ja mach ma|ja, mach’s|perfect, yes|ja los|ja, alle|ja beide!!|ja, passt so|ok so machen wir das|yes, all|yes, both|yess pls|k`,
  ],
  [
    all,
    'no',
    `nein|Nein danke|nö lass mal|nee, doch nicht|bitte nicht|Nein, lieber nicht.|no thanks|nope|please don’t|not that one|pls dont`,
  ],
  [['remove', 'post', 'pictures', 'plan'], 'stop', 'Stopp!|halt|stop it please|abbrechen'],
  [
    all,
    null,
    `ja, aber nur die erste|ja aber später|ja, und dann auch noch die 4|ja, wenn das nichts kostet|ja, die 4|yes, but not TikTok
    später|vielleicht|warte mal|warum?|was kostet das?|ja?|ok?|ja nein|na ja|ja oder nein|nein, mach|klar, nicht|mach das nicht|lieber die 4|stopp mal, welche Slide?
    ändern|alles gut|gut|dann nicht mehr|lass sie an|mach sie nicht aus|ja, nur auf Instagram|ja, ohne Bilder|weiter|not sure|alle|nein, alle|nicht beide|mach das richtig|ja, aber nicht alle|Mach’s gut!|Ja, machs gut|alle außer der
    ist das sicher|Ist das ok so|passt das|you sure|ok ist das sicher|Sicher, dass das ok ist|ok so do you post that automatically|ist ja gut|das ist ja super
    machen die das automatisch|die posten ja automatisch|die passt|die passt doch|die ist ok|sie ist ok so|passt doch so|passt so|das ist ok so|dann halt so`,
  ],
  [all, 'thanks', 'danke|ok danke|super, danke!|Perfekt|perfect|fine, thanks|ok thx'],
  [['remove'], 'yes', 'ja, die 3|Ja, Slide 3 entfernen|löschen|weg damit|yes, remove it'],
  [['pause'], 'yes', 'Ja, pausieren|pausier|yes, stop it|turn it off|ausschalten|ja, schalte sie aus'],
  [['pause'], null, 'Stopp!|halt|stop it please'],
  [['post'], 'yes', 'Ja, automatisch posten|Yes, post automatically|ja, mach sie an'],
  [['post'], 'no', 'Nein, erst freigeben|No, approve first'],
  [['post', 'pictures', 'plan'], null, 'löschen|aus|ja, pausieren|ja, Slide 3|posten|TikTok'],
  [['plan'], 'yes', 'ja, ändere das|ja, änder es bitte'],
  [['pictures'], 'yes', 'ja, neue Bilder|mach neue Bilder'],
  [['plan', 'pause'], null, 'mach neue Bilder'],
] as const)('below the questions %s, it is taken for %s', (asked, answer, texts) => {
  const others = asked.flatMap((name) =>
    texts
      .split(/\s*[|\n]\s*/)
      .filter((said) => {
        const words = wordsOfQuestion(questions[name], (german) => english[german] ?? german)
        return saidAnswer(said, words) !== answer
      })
      .map((said) => `${name}: ${said}`),
  )
  expect(others).toEqual([])
})

test.for([
  [
    true,
    'Nochmal, bitte|noch eine|und wieder lustiger|another one|once more|gefällt mir nicht, schreib es nochmal|noch kürzer|Noch etwas länger|even shorter',
  ],
  [
    false,
    'Danke, noch einen schönen Tag!|no more, please|nicht noch eine|bitte keine anderen|thanks, see you again|lustiger|Ich brauche noch die Adresse|Kannst du noch Bilder einfügen?|Jetzt noch der Titel',
  ],
] as const)('whether somebody asks for the same once more (%s): %s', ([isAgain, texts]) => {
  expect(texts.split('|').filter((said) => asksAgain(said) !== isAgain)).toEqual([])
})

test.for([
  [
    true,
    'Stopp!|Bitte stopp|please stop|Bitte nicht!|please don’t|nope|jetzt stopp|Hey, hör auf!|nee, die andere|Ach nein, nur Slide 2|ach ne|Moment, nicht die|ok, warte|oh no, only slide 2|Hold on|doch lieber auf Englisch|Ich meinte Slide 3|sorry, I meant slide 3|Actually, make it 5|Vergiss es|Vergiss das, es war nicht so gemeint|never mind',
  ],
  [
    false,
    'und noch eins|Ach ja, und Slide 4 auch|ok|Vergiss nicht das Logo|no problem|Momentan sind es 5 Slides|Netter Text!|Oh, schön|ja, danke|Now slide 3|Ok, vergiss das Logo nicht!|Nicht die Hashtags vergessen|Actually, great|Actually also add one on prices|Actually, can you also fix slide 3|no rush|gut, dann halt so|Bitte vergiss das Logo nicht|bitte noch eins',
  ],
] as const)('whether somebody objects to what is being done (%s): %s', ([isObjection, texts]) => {
  expect(texts.split('|').filter((said) => objects(said) !== isObjection)).toEqual([])
})
