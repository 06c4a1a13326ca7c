import { expect, test } from 'vitest'
import { fillBrand } from '../starter/starter-texts.ts'
import { contentsForIdea } from './idea-contents.ts'
import { languageOfIdea } from './idea-language.ts'
import { outlineOf } from './offline-outline.ts'

test.each([
  ['Why I tidy up every Sunday', 'One drawer, not everything', 'nook'],
  ['Why I quit my job at 40', 'It didn’t happen overnight', 'collage'],
  ['Warum ich nie allein verliere', 'It didn’t happen overnight', 'outdoor'],
  ['How to quit sugar', 'Start small', 'late'],
  ['Mein Café hat jetzt sonntags offen', 'Come by', 'italy'],
  ['Unsere neue Duftkerze riecht nach Regen', 'It’s finally here', 'signoff'],
  ['Is an electric car worth it?', 'Do the honest math', 'selfgrowth'],
  ['New yoga classes at Loma from September', 'Ask us about it', 'core'],
  ['My dog turns one today', 'I had to show you this', 'pets'],
  ['Unser Sauerteigbrot am Samstag', 'I had to show you this', 'mealprep'],
  ['Plätzchen zum Advent', 'Set everything out first', 'mealprep'],
  ['How to photograph food with your phone', 'Wipe the lens first', 'hobbies'],
  ['20% off all candles until Sunday', 'Come by', 'signoff'],
  ['How I save an old bicycle from rust', 'Air, lights, brakes', 'outdoor'],
  ['How to save your first 1000 euros', 'Save first, spend later', 'money'],
  ['Saving for a bicycle', 'Save first, spend later', 'money'],
  ['Sparen für ein Fahrrad', 'Save first, spend later', 'money'],
  ['Zeit sparen beim Kochen', 'Set everything out first', 'mealprep'],
  ['Vintage watches', 'What comes to mind first?', 'late'],
])('%s: the lines may stand under it, and the photos show its subject', (idea, line, photo) => {
  const { en, photos } = contentsForIdea(idea, 'Loma')
  expect([en[0][0], photos[0]]).toEqual([line, expect.stringContaining(photo)])
})

// What only somebody who knows could tell is asked, in the words of the idea.
test.each([
  ['5 Fakten über Oktopusse', 'Was weißt du über Oktopusse?', 'Nenn drei Dinge'],
  ['5 facts about octopuses', 'What do you know about octopuses?', 'Name three things'],
  ['3 Rezepte mit Linsen', 'Dein bestes Rezept mit Linsen?', 'Zehn Minuten oder drei Stunden?'],
  ['Drei schnelle Rezepte ohne Ofen', 'Schnelle Rezepte ohne Ofen', 'Zehn Minuten oder drei Stunden?'],
  ['Why do cats purr', 'Why do cats purr?', 'Take a guess first'],
  ['Wie Vulkane entstehen', 'Weißt du, wie Vulkane entstehen?', 'Rate erst einmal'],
  ['Warum gutes Brot Zeit braucht', 'Weißt du, warum gutes Brot Zeit braucht?', 'Rate erst einmal'],
  ['5 reasons why bees matter', 'Do you know why bees matter?', 'Take a guess first'],
  ['Wie viele Sterne gibt es', 'Wie viele Sterne gibt es?', 'Rate erst einmal'],
  ['My 5 favorite cafés in Vienna', 'Your favorite cafés in Vienna', 'What’s your number one?'],
  ['Top 10 Filme für kalte Abende', 'Filme für kalte Abende', 'Was ist dein Platz eins?'],
  ['5 Mythen über Kaffee', 'Mythen über Kaffee', 'Was hast du lange geglaubt?'],
  ['When you can’t get up on Mondays', 'When you can’t get up on Mondays', 'Sounds familiar?'],
  ['Coffee or tea?', 'Coffee or tea?', 'You have to pick one'],
  ['iPhone oder Android?', 'iPhone oder Android?', 'Du musst dich entscheiden'],
  ['The beach vs the mountains', 'The beach vs the mountains', 'You have to pick one'],
  ['I actually only wanted to', 'I actually only wanted to…', 'Finish the sentence'],
  // Advice can be given.
  ['How can I fall asleep faster', 'How can I fall asleep faster?', 'Big light off, lamp on'],
  ['5 tips for beekeepers', '3 tips for beekeepers', 'Start small'],
  // A whole sentence keeps its end, and what follows it stays away.
  [
    'Why our sourdough needs two whole days before it tastes right',
    'Do you know why our sourdough needs two whole days before it tastes right?',
    'Take a guess first',
  ],
  [
    'New bread on Sundays. Please make it funny, short and very friendly',
    'New bread on Sundays.',
    'Set everything out first',
  ],
  // One that is longer still ends with its first thought, and never in mid-word.
  [
    'Behind the scenes of our studio: how a mug is thrown, dried, glazed and fired over the course of two weeks',
    'Behind the scenes of our studio',
    'Ask us about it',
  ],
  [
    'Herbstneuigkeiten: Kürbiskernbrot, Zwetschgendatschi, Apfelstrudel und Walnussschnecken, außerdem verlängerte Öffnungszeiten am Wochenende sowie Lieferservice',
    'Herbstneuigkeiten: Kürbiskernbrot, Zwetschgendatschi, Apfelstrudel und Walnussschnecken',
    'Stell erst alles bereit',
  ],
  // Pasted from a list.
  ['2. 5 Mythen über Kaffee', 'Mythen über Kaffee', 'Was hast du lange geglaubt?'],
  ['12. Why do cats purr', 'Why do cats purr?', 'Take a guess first'],
  ['•\tWie Vulkane entstehen', 'Weißt du, wie Vulkane entstehen?', 'Rate erst einmal'],
  ['2. **5 Mythen über Kaffee**', 'Mythen über Kaffee', 'Was hast du lange geglaubt?'],
  [
    '# 10 tips for beekeepers\n\n1. **Wear a veil** – bees sting.\n2. Stay calm',
    '3 tips for beekeepers',
    'Start small',
  ],
  ['10 Tipps für Imker\r\n1. Trag einen Schleier', '3 Tipps für Imker', 'Fang klein an'],
  ['Idee:\nBasteln mit Kindern\nBitte lustig', 'Idee: Basteln mit Kindern', 'Gut genug ist gut'],
])('"%s" promises nothing that its slides don’t hold', (topic, title, line) => {
  // Written in the other language than the brand's, an idea keeps its own.
  const other = languageOfIdea(topic, 'en') === 'de' ? 'en' : 'de'
  const { slides } = outlineOf({ topic, language: other, slideCount: 5 })
  expect(slides.slice(0, 2).map((slide) => slide.title)).toEqual([title, line])
})

test('a point that belongs to a name or a time is written once', () => {
  const { slides } = outlineOf({ topic: '5 tax tips in the U.S.', brand: 'Oak, Inc.', slideCount: 5 })
  expect([slides[0]?.title, slides.at(-1)?.body]).toEqual([
    '3 tax tips in the U.S.',
    'More like this from Oak, Inc.',
  ])
  expect(fillBrand('I log mine in {brand}. Every day.', 'Oak, Inc.')).toBe(
    'I log mine in Oak, Inc. Every day.',
  )
})

test.each(['Bakeries in Des Moines', 'ALS awareness', 'Die-cut stickers'])('"%s" is English', (idea) => {
  expect(languageOfIdea(idea, 'en')).toBe('en')
})
