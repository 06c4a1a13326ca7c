/*
 * Holds the sample texts that previews put on slides, one set for each kind of format and
 * language. The deck builder picks a set, then takes the cover for position 0, the closing pair
 * for the last position and the middle pairs in turn. Whether the user typed a topic decides
 * between two tracks: `items` and `end` without one, `role` and `roleEnd` with one. Placeholders
 * stay in the stored text and are filled for each slide while a deck is built, so one set serves
 * decks of any length and brand. The tests hold the texts to the slide budget and both languages
 * to the same form.
 */
import { deepFreeze } from '../core/deep-freeze.ts'
import type { FormatPreview } from './creator-formats.ts'

// Sample texts for the live preview, in the two languages of the interface. `{n}` is the number of an item,
// `{count}` how many there are, `{brand}` the brand.

export type PreviewKind = FormatPreview | 'myth' | 'check'

/**
 * The order carries the meaning: the labels exist for the type checker alone, and since both
 * halves are strings, a swapped pair compiles and shows the body as a headline. `textsAt` fills
 * both halves and returns a new pair of the same shape, which `createPreviewDeck` takes apart by
 * position. Being readonly lets the frozen table and the freshly filled pairs share one type.
 */
export type TextPair = readonly [title: string, body: string]

/**
 * One language of one kind. `textsAt` reads it by position: in a deck of six without a topic, the
 * preview shows positions 0, 1, 2 and 5, which are `cover`, `items[0]`, `items[1]` and `end`. With
 * a topic, the same positions give the user's own title, `role[0]`, `role[1]` (or `role[0]` again
 * if there is just one) and `roleEnd`. Both tracks have to be filled in, since the same kind is
 * shown with and without a topic.
 */
export interface PreviewCopy {
  /**
   * A typed topic replaces the title, but in a sample deck the body stays under it, so the body
   * must also make sense below a title it was not written for. Kind `list` is the exception: its
   * body becomes the number of tips. `styleCoverSlide` reads the body, and the title of `auto`,
   * without filling placeholders, so a `{count}` or `{brand}` there would be shown as it is
   * written. Titles of other kinds may carry them: with six slides, `Top {count}` becomes "Top 4".
   */
  readonly cover: TextPair
  /**
   * Position 1 takes the first pair, position 2 the second, and after the last pair the choice
   * starts over. The list must not be empty, although the type would allow it: the remainder of a
   * division by zero is no index, and taking the missing pair apart would throw. A preview leaves
   * out the middle of a deck of five or more slides, so the first two pairs have to lead from the
   * cover to `end` without the others. `{n}` equals the position, which makes the first item
   * number 1.
   */
  readonly items: readonly TextPair[]
  /**
   * Shown at position `total - 1` when no topic was typed. That position is checked before the
   * items, so a deck of two slides is just `cover` and `end`. `{n}` would be the wrong number to
   * use here, as it is the position: 5 in a deck of six that has four items. `{brand}` is what the
   * user entered, or a general phrase in the language of the copy if that is blank.
   */
  readonly end: TextPair
  /** What a slide is for. It stands in for `items` under a topic of the user, who gets no invented statements. */
  readonly role: readonly TextPair[]
  /**
   * Takes the place of `end` once a topic is typed, because `end` often refers to the invented
   * story of the items. It should ask or describe, not claim anything about the topic. For the
   * kind `promo` in English with the brand "Acme", `{brand} makes it easier` comes out as "Acme
   * makes it easier".
   */
  readonly roleEnd: TextPair
}

/**
 * The record type makes a new `PreviewKind` a type error until it has an entry with both
 * languages. `auto` has to stay, since `previewKind` falls back to it for a format it doesn't
 * know, and since look samples and covers without a hook borrow its cover title. A change to one
 * language needs the same number of pairs and the same placeholders, in the same places, in the
 * other. The table is shared by all previews, so it is frozen, and filled texts are built as new
 * pairs. A one-pair `role` with `{n}` is enough for numbered formats: it is repeated as "Step 1",
 * "Step 2".
 */
export const KINDS = deepFreeze<Record<PreviewKind, { de: PreviewCopy; en: PreviewCopy }>>({
  auto: {
    de: {
      cover: ['So startet der Morgen ohne Hektik', 'Drei kleine Gewohnheiten'],
      items: [
        ['Das Handy bleibt liegen', 'Die ersten zehn Minuten gehören dir.'],
        ['Ein Glas Wasser', 'Noch vor dem ersten Kaffee.'],
        ['Ein Satz für heute', 'Was soll am Abend geschafft sein?'],
      ],
      end: ['Fang mit einer Sache an', 'Der Rest kommt von selbst.'],
      role: [
        ['Ein klarer Punkt', 'Kurz und konkret.'],
        ['Ein Beispiel dazu', 'So wird der Gedanke greifbar.'],
      ],
      roleEnd: ['Ein Satz, der bleibt', 'Was nehmen die Leute mit?'],
    },
    en: {
      cover: ['How to start the morning without rushing', 'Three small habits'],
      items: [
        ['Leave your phone alone', 'The first ten minutes are yours.'],
        ['A glass of water', 'Before the first coffee.'],
        ['One sentence for today', 'What should be done by tonight?'],
      ],
      end: ['Start with one thing', 'The rest will follow.'],
      role: [
        ['One clear point', 'Short and specific.'],
        ['An example', 'It makes the idea tangible.'],
      ],
      roleEnd: ['A line that stays', 'What will people take away?'],
    },
  },
  scene: {
    de: {
      cover: ['Montag, 7:42 Uhr, Gleis 3', 'Der Zug hat Verspätung'],
      items: [
        ['Alle schauen aufs Handy', 'Du auch, bis der Akku leer ist.'],
        ['Dann hörst du zu', 'Zwei Kinder zählen Tauben.'],
        ['Sieben Tauben später', 'Der Zug kommt, und du lächelst.'],
      ],
      end: ['Warten kann auch Pause sein', 'Nur ohne Bildschirm.'],
      role: [
        ['Mitten in der Situation', 'Was sieht und hört man gerade?'],
        ['Eine kleine Beobachtung', 'Etwas, das alle wiedererkennen.'],
      ],
      roleEnd: ['Der Gedanke danach', 'Was bleibt von dem Moment?'],
    },
    en: {
      cover: ['Monday, 7:42 am, platform 3', 'The train is late'],
      items: [
        ['Everyone looks at their phone', 'So do you, until the battery dies.'],
        ['Then you listen', 'Two kids are counting pigeons.'],
        ['Seven pigeons later', 'The train arrives, and you smile.'],
      ],
      end: ['Waiting can be a break too', 'Just without a screen.'],
      role: [
        ['Right in the middle of it', 'What can you see and hear?'],
        ['A small observation', 'Something everyone recognizes.'],
      ],
      roleEnd: ['The thought afterwards', 'What stays of that moment?'],
    },
  },
  story: {
    de: {
      cover: ['Mein erster Apfelkuchen war schwarz', 'Und was danach passierte'],
      items: [
        ['Oma hat nur gelacht', 'Ihrer sah beim ersten Mal genauso aus.'],
        ['Zweiter Versuch', 'Diesmal mit Wecker und weniger Hitze.'],
        ['Sonntag um vier', 'Kein Krümel blieb übrig.'],
      ],
      end: ['Der zweite Versuch zählt', 'Beim Backen und sonst auch.'],
      role: [
        ['Was passiert als Nächstes?', 'Ein Schritt der Geschichte pro Slide.'],
        ['Der Wendepunkt', 'Hier ändert sich etwas.'],
      ],
      roleEnd: ['Was bleibt davon?', 'Ein ehrlicher Satz zum Schluss.'],
    },
    en: {
      cover: ['My first apple pie came out black', 'And what happened next'],
      items: [
        ['Grandma just laughed', 'Her first one looked the same.'],
        ['Second try', 'This time with a timer and less heat.'],
        ['Sunday at four', 'Not a crumb was left.'],
      ],
      end: ['The second try counts', 'In baking and everywhere else.'],
      role: [
        ['What happens next?', 'One step of the story per slide.'],
        ['The turning point', 'Something changes here.'],
      ],
      roleEnd: ['What stays?', 'One honest line to end on.'],
    },
  },
  qa: {
    de: {
      cover: ['Wie oft brauchen Zimmerpflanzen Wasser?', 'Die kurze Antwort'],
      items: [
        ['Wenn die Erde trocken ist', 'Prüf es mit dem Finger.'],
        ['Und im Winter?', 'Seltener, denn sie wachsen kaum.'],
        ['Gelbe Blätter?', 'Oft ist es zu viel Wasser.'],
      ],
      end: ['Erst fühlen, dann gießen', 'Speichern für den nächsten Gießtag.'],
      role: [
        ['Die kurze Antwort', 'Ein Satz, den man sofort versteht.'],
        ['Das Aber dazu', 'Wann gilt es nicht?'],
      ],
      roleEnd: ['In einem Satz', 'Die Antwort zum Merken.'],
    },
    en: {
      cover: ['How often do houseplants need water?', 'The short answer'],
      items: [
        ['When the soil is dry', 'Check it with your finger.'],
        ['And in winter?', 'Less often, they barely grow.'],
        ['Yellow leaves?', 'Often it’s too much water.'],
      ],
      end: ['Feel first, then water', 'Save this for your next watering day.'],
      role: [
        ['The short answer', 'One sentence anyone understands.'],
        ['The exception', 'When is it not true?'],
      ],
      roleEnd: ['In one sentence', 'The answer to remember.'],
    },
  },
  reflect: {
    de: {
      cover: ['Ich sage zu oft sofort Ja', ''],
      items: [
        ['Meist aus Gewohnheit', 'Nicht, weil ich wirklich Zeit habe.'],
        ['Ein neuer Satz hilft', '„Ich melde mich morgen dazu.“'],
        ['Eine Nacht später', 'Da weiß ich, was ich will.'],
      ],
      end: ['Wozu sagst du zu schnell Ja?', 'Denk heute kurz darüber nach.'],
      role: [
        ['Den Gedanken vertiefen', 'Woher kommt er?'],
        ['Eine andere Sicht', 'Was spricht dagegen?'],
      ],
      roleEnd: ['Eine Frage an alle', 'Sie lädt zum Weiterdenken ein.'],
    },
    en: {
      cover: ['I say yes too quickly', ''],
      items: [
        ['Mostly out of habit', 'Not because I really have time.'],
        ['A new sentence helps', '“I’ll get back to you tomorrow.”'],
        ['One night later', 'I know what I want.'],
      ],
      end: ['What do you say yes to too fast?', 'Take a moment to think about it.'],
      role: [
        ['Go deeper', 'Where does the thought come from?'],
        ['Another view', 'What speaks against it?'],
      ],
      roleEnd: ['A question for everyone', 'It invites people to think on.'],
    },
  },
  compare: {
    de: {
      cover: ['20 Minuten lesen oder 20 Minuten scrollen?', 'Was am Abend bleibt'],
      items: [
        ['Scrollen', 'Hundert Videos, morgen sind sie vergessen.'],
        ['Lesen', 'Zehn Seiten und eine Figur, die bleibt.'],
        ['Der Unterschied', 'Ein Kapitel hat ein Ende.'],
      ],
      end: ['Probier beides aus', 'Und achte darauf, wie du schläfst.'],
      role: [
        ['Seite A', 'Was spricht dafür?'],
        ['Seite B', 'Was ist hier anders?'],
      ],
      roleEnd: ['Und jetzt?', 'Die Erkenntnis aus dem Vergleich.'],
    },
    en: {
      cover: ['20 minutes of reading or scrolling?', 'What stays at night'],
      items: [
        ['Scrolling', 'A hundred videos, forgotten by tomorrow.'],
        ['Reading', 'Ten pages and a character who stays.'],
        ['The difference', 'A chapter has an end.'],
      ],
      end: ['Try both', 'And notice how you sleep.'],
      role: [
        ['Side A', 'What speaks for it?'],
        ['Side B', 'What is different here?'],
      ],
      roleEnd: ['So what?', 'The insight from comparing them.'],
    },
  },
  calm: {
    de: {
      cover: ['Heute muss nichts mehr fertig werden', ''],
      items: [
        ['', 'Atme einmal länger aus als ein.'],
        ['', 'Der Regen hat es auch nicht eilig.'],
        ['', 'Was warten kann, darf warten.'],
      ],
      end: ['', 'Der Rest des Abends gehört dir.'],
      role: [
        ['', 'Ein ruhiger Satz, der stehen bleibt.'],
        ['', 'Ein Bild aus der Natur oder dem Alltag.'],
      ],
      roleEnd: ['', 'Eine leise Einladung zum Schluss.'],
    },
    en: {
      cover: ['Nothing else has to be finished today', ''],
      items: [
        ['', 'Breathe out a little longer than in.'],
        ['', 'The rain is in no hurry either.'],
        ['', 'What can wait may wait.'],
      ],
      end: ['', 'The rest of the evening is yours.'],
      role: [
        ['', 'A quiet line that can stand alone.'],
        ['', 'An image from nature or everyday life.'],
      ],
      roleEnd: ['', 'A gentle invitation to end on.'],
    },
  },
  explain: {
    de: {
      cover: ['Warum wird Brot im Kühlschrank schneller hart?', 'Einfach erklärt'],
      items: [
        ['Stärke hält das Wasser', 'Darum ist frisches Brot weich.'],
        ['Kälte macht sie fest', 'Das Brot wird trocken und hart.'],
        ['Tiefkühlen hält es auf', 'So bleibt Brot lange frisch.'],
      ],
      end: ['Brotkasten oder Gefrierfach', 'Nur nicht in den Kühlschrank.'],
      role: [
        ['Der Grund dahinter', 'In Worten, die jeder kennt.'],
        ['Ein Beispiel aus dem Alltag', 'Damit es hängen bleibt.'],
      ],
      roleEnd: ['Merksatz', 'Das Wichtigste in einem Satz.'],
    },
    en: {
      cover: ['Why does bread go stale in the fridge?', 'Simply explained'],
      items: [
        ['Starch holds the water', 'That’s why fresh bread is soft.'],
        ['Cold makes it firm', 'The bread turns dry and hard.'],
        ['Freezing stops that', 'It keeps bread fresh for long.'],
      ],
      end: ['Bread box or freezer', 'Just not the fridge.'],
      role: [
        ['The reason behind it', 'In words everyone knows.'],
        ['An everyday example', 'So it sticks.'],
      ],
      roleEnd: ['Key takeaway', 'The main point in one sentence.'],
    },
  },
  steps: {
    de: {
      cover: ['Schreibtisch aufräumen in zehn Minuten', 'Schritt für Schritt'],
      items: [
        ['Schritt {n}', 'Alles runter, auch die Tasse.'],
        ['Schritt {n}', 'Einmal feucht abwischen.'],
        ['Schritt {n}', 'Nur zurückstellen, was du täglich brauchst.'],
        ['Schritt {n}', 'Kabel bündeln und hinten festmachen.'],
      ],
      end: ['Fertig', 'Jeden Freitag zwei Minuten, dann bleibt es so.'],
      role: [['Schritt {n}', 'Eine Handlung, klar beschrieben.']],
      roleEnd: ['Das Ergebnis', 'Was ist am Ende anders?'],
    },
    en: {
      cover: ['Tidy your desk in ten minutes', 'Step by step'],
      items: [
        ['Step {n}', 'Take everything off, even the mug.'],
        ['Step {n}', 'Wipe it down once.'],
        ['Step {n}', 'Only put back what you use daily.'],
        ['Step {n}', 'Bundle the cables behind the desk.'],
      ],
      end: ['Done', 'Two minutes every Friday keep it that way.'],
      role: [['Step {n}', 'One action, clearly described.']],
      roleEnd: ['The result', 'What is different in the end?'],
    },
  },
  fix: {
    de: {
      cover: ['Deine Nudeln kleben immer zusammen?', 'Daran liegt es'],
      items: [
        ['Der Fehler', 'Zu wenig Wasser im Topf.'],
        ['Warum das passiert', 'Die Stärke wird dick und klebt.'],
        ['Besser so', 'Ein Liter Wasser auf 100 Gramm.'],
      ],
      end: ['Und gleich umrühren', 'Die erste Minute entscheidet.'],
      role: [
        ['Warum passiert das?', 'Die Ursache in einem Satz.'],
        ['Besser so', 'Was hilft konkret?'],
      ],
      roleEnd: ['Der nächste Schritt', 'Womit fängt man heute an?'],
    },
    en: {
      cover: ['Does your pasta always stick together?', 'Here’s why'],
      items: [
        ['The mistake', 'Not enough water in the pot.'],
        ['Why it happens', 'The starch thickens and sticks.'],
        ['Better', 'One liter of water per 100 grams.'],
      ],
      end: ['And stir right away', 'The first minute decides.'],
      role: [
        ['Why does it happen?', 'The cause in one sentence.'],
        ['Better', 'What really helps?'],
      ],
      roleEnd: ['The next step', 'Where can people start today?'],
    },
  },
  myth: {
    de: {
      cover: ['„10.000 Schritte am Tag sind Pflicht“', 'Stimmt das?'],
      items: [
        ['Woher die Zahl kommt', 'Aus der Werbung für einen Schrittzähler.'],
        ['Was Studien zeigen', 'Auch deutlich weniger Schritte tun gut.'],
        ['Was das heißt', 'Jeder Spaziergang zählt.'],
      ],
      end: ['Merke', 'Lieber täglich wenig als selten viel.'],
      role: [
        ['Was wirklich stimmt', 'Der Fakt, mit Beleg.'],
        ['Ein Beispiel dazu', 'So sieht das im Alltag aus.'],
      ],
      roleEnd: ['Merke', 'Der Satz, der den Mythos ersetzt.'],
    },
    en: {
      cover: ['“You need 10,000 steps a day”', 'Is that true?'],
      items: [
        ['Where the number comes from', 'An ad for a step counter.'],
        ['What studies show', 'Far fewer steps do you good, too.'],
        ['What that means', 'Every walk counts.'],
      ],
      end: ['Remember', 'A little every day beats a lot once.'],
      role: [
        ['What is really true', 'The fact, with a source.'],
        ['An example', 'What it looks like in everyday life.'],
      ],
      roleEnd: ['Remember', 'The sentence that replaces the myth.'],
    },
  },
  list: {
    de: {
      cover: ['Top {count}: weniger Chaos in der Küche', ''],
      items: [
        ['{n}. Eine Schublade ausmisten', 'Was doppelt ist, darf gehen.'],
        ['{n}. Gläser beschriften', 'Dann kauft niemand Linsen nach.'],
        ['{n}. Brett neben den Herd', 'Die Wege werden kürzer.'],
        ['{n}. Abends die Spüle leeren', 'Der Morgen dankt es dir.'],
        ['{n}. Liste an den Kühlschrank', 'Alle schreiben mit.'],
      ],
      end: ['Womit fängst du an?', 'Speichern fürs Wochenende.'],
      role: [['Tipp {n}', 'Eine Sache, die man sofort umsetzen kann.']],
      roleEnd: ['Welcher Tipp hilft dir?', 'Zum Speichern und Weiterschicken.'],
    },
    en: {
      cover: ['Top {count}: less chaos in the kitchen', ''],
      items: [
        ['{n}. Clear out one drawer', 'Anything you own twice can go.'],
        ['{n}. Label your jars', 'No one buys more lentils by mistake.'],
        ['{n}. Board next to the stove', 'Everything is closer.'],
        ['{n}. Empty the sink at night', 'Your morning will thank you.'],
        ['{n}. List on the fridge', 'Everyone adds to it.'],
      ],
      end: ['Where will you start?', 'Save this for the weekend.'],
      role: [['Tip {n}', 'One thing people can do right away.']],
      roleEnd: ['Which tip helps you?', 'To save and send to a friend.'],
    },
  },
  check: {
    de: {
      cover: ['Hast du alles fürs Wochenende?', 'Vor dem Losfahren kurz prüfen'],
      items: [
        ['Ladekabel', 'Auch das für die Kopfhörer.'],
        ['Regenjacke', 'Selbst wenn die App Sonne zeigt.'],
        ['Ausweis und Karte', 'Am besten immer im selben Fach.'],
        ['Eine leere Tasche', 'Für alles, was mit zurückkommt.'],
      ],
      end: ['Alles abgehakt?', 'Speichern für die nächste Reise.'],
      role: [['Punkt {n}', 'Kurz genug zum Abhaken.']],
      roleEnd: ['Alles abgehakt?', 'Was fehlt noch auf der Liste?'],
    },
    en: {
      cover: ['Got everything for the weekend?', 'A quick check before you leave'],
      items: [
        ['Charging cable', 'The one for your headphones, too.'],
        ['Rain jacket', 'Even if the app says sun.'],
        ['ID and card', 'Best kept in the same pocket.'],
        ['An empty bag', 'For everything you bring back.'],
      ],
      end: ['All checked off?', 'Save this for the next trip.'],
      role: [['Item {n}', 'Short enough to check off.']],
      roleEnd: ['All checked off?', 'What is missing from the list?'],
    },
  },
  pov: {
    de: {
      cover: ['POV: Du wolltest nur kurz aufs Handy schauen', ''],
      items: [
        ['', '21:04 Uhr. Nur eine Nachricht.'],
        ['', '21:50 Uhr. Du kennst jetzt drei neue Hunde.'],
        ['', '22:37 Uhr. Der Tee ist kalt.'],
      ],
      end: ['', 'Morgen bleibt das Handy im Flur. Bestimmt.'],
      role: [
        ['', 'Was passiert gerade, aus deiner Sicht?'],
        ['', 'Der Moment, in dem es kippt.'],
      ],
      roleEnd: ['', 'Die Auflösung, die alle kennen.'],
    },
    en: {
      cover: ['POV: you only meant to check your phone', ''],
      items: [
        ['', '9:04 pm. Just one message.'],
        ['', '9:50 pm. You’ve met three new dogs.'],
        ['', '10:37 pm. Your tea is cold.'],
      ],
      end: ['', 'Tomorrow the phone stays in the hall. Surely.'],
      role: [
        ['', 'What is happening, through your eyes?'],
        ['', 'The moment it tips over.'],
      ],
      roleEnd: ['', 'The ending everyone knows.'],
    },
  },
  'before-after': {
    de: {
      cover: ['Vorher: ein Balkon voller Kartons', 'Nachher: unser Lieblingsplatz'],
      items: [
        ['Tag 1', 'Alles raus und einmal fegen.'],
        ['Tag 2', 'Zwei Stühle und eine Lichterkette.'],
        ['Tag 3', 'Kräuter statt Kartons.'],
      ],
      end: ['Ein Wochenende reicht', 'Was würdest du zuerst verändern?'],
      role: [
        ['Was sich verändert', 'Ein Schritt vom Vorher zum Nachher.'],
        ['Der Unterschied', 'Sichtbar in einem Bild.'],
      ],
      roleEnd: ['Das Nachher', 'Und womit man selbst anfangen kann.'],
    },
    en: {
      cover: ['Before: a balcony full of boxes', 'After: our favorite spot'],
      items: [
        ['Day 1', 'Everything out, then sweep.'],
        ['Day 2', 'Two chairs and string lights.'],
        ['Day 3', 'Herbs instead of boxes.'],
      ],
      end: ['One weekend is enough', 'What would you change first?'],
      role: [
        ['What changes', 'One step from before to after.'],
        ['The difference', 'Visible in one picture.'],
      ],
      roleEnd: ['The after', 'And where people can start.'],
    },
  },
  quote: {
    de: {
      cover: ['Sätze für volle Tage', ''],
      items: [
        ['', 'Du musst nicht alles heute tragen.'],
        ['', 'Langsam ist auch ein Tempo.'],
        ['', 'Eine Pause ist kein Rückschritt.'],
      ],
      end: ['', 'Welcher Satz passt heute zu dir?'],
      role: [
        ['', 'Ein starker Satz, der allein stehen kann.'],
        ['', 'Noch ein Gedanke, ohne Erklärung.'],
      ],
      roleEnd: ['', 'Der Satz, der bleibt.'],
    },
    en: {
      cover: ['Lines for busy days', ''],
      items: [
        ['', 'You don’t have to carry it all today.'],
        ['', 'Slow is a pace, too.'],
        ['', 'A break is not a step back.'],
      ],
      end: ['', 'Which line is yours today?'],
      role: [
        ['', 'A strong line that can stand alone.'],
        ['', 'Another thought, without explaining it.'],
      ],
      roleEnd: ['', 'The line that stays.'],
    },
  },
  promo: {
    de: {
      cover: ['Du vergisst ständig, was du dir vorgenommen hast?', ''],
      items: [
        ['Das Problem', 'Ein Zettel hier, eine Notiz dort.'],
        ['Die Lösung', 'Ein Ort für alles, was heute zählt.'],
        ['So geht es', 'Morgens eintragen, abends abhaken.'],
      ],
      end: ['{brand} hilft dir dabei', 'Der Link steht im Profil.'],
      role: [
        ['Das Problem', 'So, wie es sich im Alltag anfühlt.'],
        ['Die Lösung', 'Was dein Produkt daran ändert.'],
      ],
      roleEnd: ['{brand} ausprobieren', 'Ein klarer nächster Schritt.'],
    },
    en: {
      cover: ['Always forgetting what you planned?', ''],
      items: [
        ['The problem', 'A note here, a reminder there.'],
        ['The solution', 'One place for what matters today.'],
        ['How it works', 'Add it in the morning, check it off at night.'],
      ],
      end: ['{brand} helps you with that', 'The link is in our profile.'],
      role: [
        ['The problem', 'The way it feels in everyday life.'],
        ['The solution', 'What your product changes about it.'],
      ],
      roleEnd: ['{brand} makes it easier', 'One clear next step.'],
    },
  },
})

/** The body of the slide that shows a look on its own. */
export const SAMPLE_BODY = Object.freeze({
  de: 'So sieht dein Text auf der Slide aus.',
  en: 'This is how your text looks.',
})
