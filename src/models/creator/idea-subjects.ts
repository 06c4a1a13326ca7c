import { deepFreeze } from '../core/deep-freeze.ts'
import type { Test } from '../core/late-pattern.ts'
import { about, type IdeaLines, photos, type SubjectLines } from './idea-lines.ts'

// What a slideshow without an AI says and shows, by what its idea is about. The lines have to stand under any
// idea of their subject: whoever adds one reads it under a list, a question and a story.

interface IdeaSubject extends IdeaLines {
  /** German and English words, or their beginnings, that name the subject. */
  readonly words: Test
}

const hobby: SubjectLines = {
  de: [
    ['Fang mit dem an, was da ist', 'Gutes Werkzeug kann später kommen.'],
    ['Lieber oft als lange', 'Zehn Minuten am Tag machen den Unterschied.'],
    ['Schief ist auch schön', 'Der erste Versuch darf so aussehen.'],
    ['Zeig es jemandem', 'Gemeinsam macht es doppelt Spaß.'],
  ],
  en: [
    ['Start with what you have', 'Better tools can come later.'],
    ['Often beats long', 'Ten minutes a day make the difference.'],
    ['Wonky is lovely too', 'First tries are allowed to look like it.'],
    ['Show someone', 'It’s twice the fun together.'],
  ],
}

const meal: SubjectLines = {
  de: [
    ['Stell erst alles bereit', 'Dann wird es in der Küche nicht hektisch.'],
    ['Weniger Zutaten, mehr Geschmack', 'Drei gute schlagen zehn beliebige.'],
    ['Mach gleich die doppelte Menge', 'Morgen freust du dich darüber.'],
    ['Iss nicht nebenbei', 'Zehn Minuten ohne Handy genügen.'],
  ],
  en: [
    ['Set everything out first', 'It keeps the kitchen calm.'],
    ['Fewer ingredients, more flavor', 'Three good ones beat ten random ones.'],
    ['Make twice as much', 'You’ll be glad tomorrow.'],
    ['Don’t eat on the side', 'Ten minutes without your phone will do.'],
  ],
}

/** The first that fits counts, so narrow subjects stand before wide ones. */
export const subjects: readonly IdeaSubject[] = [
  // Whatever the photos show.
  {
    words: about('foto photo kamera camera selfie'),
    photos: photos('hobbies-05 hobbies-03 hobbies-07 hobbies-04 hobbies-01 hobbies-02'),
    de: [
      ['Wisch erst die Linse ab', 'Der schnellste Trick von allen.'],
      ['Stell dich ans Fenster', 'Weiches Licht macht fast alles schöner.'],
      ['Geh einen Schritt näher', 'Was nicht ins Bild muss, stört nur.'],
      ['Mach zehn, behalt eins', 'So machen es die Profis auch.'],
    ],
    en: [
      ['Wipe the lens first', 'The quickest trick of them all.'],
      ['Move to the window', 'Soft light makes almost anything prettier.'],
      ['Take one step closer', 'Leave out what doesn’t belong.'],
      ['Take ten, keep one', 'That’s what the pros do.'],
    ],
  },
  {
    words: about(
      'katze kater~ kätzchen cat~ cats~ kitten kratzbaum hund~ hunde welpe dog~ dogs~ puppy haustier pet~ pets~',
    ),
    photos: photos('pets-1 apartment-02 pets-2 apartment-01 apartment-07 apartment-05'),
    de: [
      ['Geduld schlägt jeden Trick', 'Dein Tier hat sein eigenes Tempo.'],
      ['Der richtige Platz entscheidet', 'Nah bei dir und mit guter Aussicht.'],
      ['Lob den kleinsten Versuch', 'Ein Leckerli sagt mehr als zehn Worte.'],
      ['Jeden Tag fünf Minuten', 'Kurz spielen wirkt besser als selten lange.'],
    ],
    en: [
      ['Patience beats every trick', 'Your pet has a pace of its own.'],
      ['The right spot matters', 'Close to you, with a good view.'],
      ['Praise the smallest try', 'One treat says more than ten words.'],
      ['Five minutes a day', 'Short and often beats long and rare.'],
    ],
  },
  {
    words: about(
      'schlaf einschlaf sleep asleep insomnia bett~ bedtime abendroutine evening abends feierabend nacht~ night~',
    ),
    photos: photos('apartment-05 apartment-02 night-1 apartment-01 apartment-07 apartment-03'),
    de: [
      ['Licht aus, Lampe an', 'Eine Stunde vorher wird es gemütlich.'],
      ['Das Handy schläft im Flur', 'Morgen früh ist alles noch da.'],
      ['Schreib auf, was kreist', 'Was auf Papier steht, darf warten.'],
      ['Immer zur selben Zeit', 'Dein Körper mag es langweilig.'],
    ],
    en: [
      ['Big light off, lamp on', 'Make it cozy an hour before bed.'],
      ['Your phone sleeps in the hall', 'It will all still be there tomorrow.'],
      ['Write down what keeps circling', 'Once it’s on paper, it can wait.'],
      ['Same time every night', 'Your body loves boring.'],
    ],
  },
  {
    words: about(
      'reise reisen verreis urlaub travel trip~ trips~ vacation holiday koffer packliste suitcase packing flug flight backpack roadtrip städtetrip',
    ),
    photos: photos('travel-1 carry-on-week-01 travel-2 places-03 places-01 places-04'),
    de: [
      ['Nimm weniger mit', 'Was du zweimal trägst, reicht.'],
      ['Lass einen Tag frei', 'Die besten Stunden stehen in keinem Plan.'],
      ['Iss dort, wo es voll ist', 'Und frag, was die anderen bestellen.'],
      ['Geh früh los', 'Um acht gehört die Stadt dir.'],
    ],
    en: [
      ['Pack less', 'Wear it twice or leave it at home.'],
      ['Keep one day free', 'The best hours are never on the plan.'],
      ['Eat where it’s busy', 'And ask what everyone else is having.'],
      ['Leave early', 'At eight, the city is all yours.'],
    ],
  },
  {
    words: about(
      // Who saves an old bike, a plant or an hour has no piggy bank in mind.
      'geld (?<!zeit.)spar(?:en|e|t)~ budget~ finanz konto investi schulden money sav(?:e|ing)~(?!.(?:an?|the|my|your|our|time|old|this)~(?!.*(?:euro|dollar|deposit|payment|fund))) savings finance debt spend',
    ),
    photos: photos('money-1 savings-06 savings-03 savings-02 savings-07 savings-05'),
    de: [
      ['Erst sparen, dann ausgeben', 'Ein Dauerauftrag am Zahltag reicht.'],
      ['Schlaf eine Nacht darüber', 'Morgen willst du die Hälfte nicht mehr.'],
      ['Kündige ein Abo', 'Das, an das du dich kaum erinnerst.'],
      ['Plane den Spaß mit ein', 'Sonst hältst du es nicht durch.'],
    ],
    en: [
      ['Save first, spend later', 'One transfer on payday is enough.'],
      ['Sleep on it', 'Tomorrow you won’t want half of it.'],
      ['Cancel one subscription', 'The one you barely remember.'],
      ['Leave room for fun', 'Or you won’t stick with it.'],
    ],
  },
  {
    words: about('kaffee café cafe~ coffee espresso tee~ tea~'),
    photos: photos('italy-04 slowburn-03 collage-07 late-09 freeze-03 journaling-lessons-01'),
    de: [
      ['Nimm dir die Zeit', 'Fünf Minuten nur für diese Tasse.'],
      ['Frisch schmeckt besser', 'Kleine Mengen, dafür öfter.'],
      ['Probier mal etwas Neues', 'Dein Liebling läuft dir nicht weg.'],
      ['Zu zweit ist es schöner', 'Schreib jetzt jemandem, den du magst.'],
    ],
    en: [
      ['Take your time', 'Five minutes for just this cup.'],
      ['Fresh tastes better', 'Buy less, but more often.'],
      ['Try something new', 'Your usual will still be there.'],
      ['Better with company', 'Text someone you like right now.'],
    ],
  },
  {
    words: about('\\p{L}*suppen? soup'),
    photos: photos('plate-06 plate-01 mealprep-02 full-till-lunch-04 full-till-lunch-03 plate-07'),
    ...meal,
  },
  {
    words: about(
      'rezept recipe koch cook(?!ie) essen~ gericht meal mahlzeit dinner lunch mittag frühstück breakfast snack back(?:en|t)~ backstube bäcker baking bakery bake~ \\p{L}*brot \\p{L}*brötchen plätzchen bread \\p{L}*kuchen \\p{L}*torte \\p{L}*salat \\p{L}*auflauf cake~ cakes~ pie~ pasta nudel noodle salat salad gemüse veg food protein vegan pizza',
    ),
    photos: photos('mealprep-02 plate-01 full-till-lunch-04 full-till-lunch-01 full-till-lunch-03 plate-02'),
    ...meal,
  },
  {
    words: about(
      'lauf(?:en|e|t)?~ läuf joggen jogg run~ runs~ runner running marathon kilometer kilometre 5k~ 10k~',
    ),
    photos: photos('workout-start-02 workout-start-01 fitness-1 rules-02 core-02 core-03'),
    de: [
      ['Langsamer, als du denkst', 'Wenn du noch reden kannst, passt es.'],
      ['Gehen ist erlaubt', 'Niemand zählt mit.'],
      ['Leg die Schuhe an die Tür', 'Der Rest ist nur noch rausgehen.'],
      ['Feier auch die kurze Runde', 'Sie zählt genauso.'],
    ],
    en: [
      ['Slower than you think', 'If you can still talk, it’s right.'],
      ['Walking is allowed', 'Nobody is counting.'],
      ['Put your shoes by the door', 'Then all that’s left is going out.'],
      ['Celebrate the short runs', 'They count just the same.'],
    ],
  },
  {
    words: about('yoga pilates stretch dehnen dehnung'),
    photos: photos('core-01 core-02 core-05 core-03 core-04 flags-01'),
    de: [
      ['Roll die Matte abends schon aus', 'Morgens fällt dir der Anfang leichter.'],
      ['Nur so weit, wie es guttut', 'Ziehen darf es, wehtun nicht.'],
      ['Atme weiter', 'Wer die Luft anhält, will zu viel.'],
      ['Jeden Tag ein bisschen', 'Schon zehn Minuten tun gut.'],
    ],
    en: [
      ['Roll out the mat tonight', 'Starting is easier in the morning.'],
      ['Only as far as it feels good', 'A stretch is fine, pain isn’t.'],
      ['Keep breathing', 'Holding your breath means too much.'],
      ['A little every day', 'Even ten minutes feel good.'],
    ],
  },
  {
    words: about('sport fitness gym~ training trainier workout muskel muscle abnehm übung exercise kraft'),
    photos: photos('gymtips-01 gymtips-04 gymtips-02 gymtips-06 gymtips-05 gymtips-03'),
    de: [
      ['Zehn Minuten zählen', 'An müden Tagen erst recht.'],
      ['Sauber vor schwer', 'Gute Technik bringt dich weiter.'],
      ['Schreib es auf', 'Nach vier Wochen siehst du den Unterschied.'],
      ['Ruhetage gehören dazu', 'Stark wirst du in der Pause.'],
    ],
    en: [
      ['Ten minutes count', 'Even more on tired days.'],
      ['Form before weight', 'Good technique takes you further.'],
      ['Write it down', 'In four weeks you’ll see the difference.'],
      ['Rest days are part of it', 'You get stronger in between.'],
    ],
  },
  {
    words: about(
      'baby kind~ kinder kids~ child eltern parent mama~ papa~ mom~ mum~ dad~ familie family schwanger pregnan',
    ),
    photos: photos('newborn-01 newborn-03 newborn-04 newborn-05 newborn-02 newborn-06'),
    de: [
      ['Gut genug ist gut', 'Perfekt merkt sich sowieso niemand.'],
      ['Weniger Programm', 'Langeweile ist auch ein Spiel.'],
      ['Nimm Hilfe an', 'Auch die, die nicht ganz perfekt ist.'],
      ['Fünf Minuten nur für euch', 'Ohne Handy, auf dem Boden.'],
    ],
    en: [
      ['Good enough is good', 'Nobody remembers perfect anyway.'],
      ['Plan a little less', 'Being bored is a game too.'],
      ['Say yes to help', 'Even if it isn’t perfect.'],
      ['Five minutes, just you two', 'No phone, down on the floor.'],
    ],
  },
  {
    words: about(
      'liebe~ lieben beziehung partner date~ dates~ dating love~ relationship freund friend hochzeit wedding verliebt crush',
    ),
    photos: photos('slowburn-06 slowburn-03 slowburn-01 slowburn-02 slowburn-05 slowburn-04'),
    de: [
      ['Frag noch einmal nach', 'Und dann hör einfach zu.'],
      ['Sag es, wenn es schön ist', 'Nicht erst am Geburtstag.'],
      ['Kleine Dinge merken', 'Der Lieblingstee zählt mehr als ein großes Geschenk.'],
      ['Zeit ohne Plan', 'Ein Spaziergang reicht völlig.'],
    ],
    en: [
      ['Ask one more question', 'And then just listen.'],
      ['Say it when it’s good', 'Don’t wait for a birthday.'],
      ['Remember the little things', 'A favorite tea beats a big gift.'],
      ['Time without a plan', 'A walk is more than enough.'],
    ],
  },
  {
    words: about('glaube~ gebet beten bibel gott~ jesus kirche psalm faith prayer pray bible god~ church'),
    photos: photos('chapel-03 chapel-01 chapel-05 chapel-02 chapel-04 chapel-08'),
    de: [
      ['Werde erst einmal still', 'Eine Minute genügt.'],
      ['Ein Satz ist genug', 'Es müssen keine großen Worte sein.'],
      ['Nimm einen Vers mit', 'Durch den ganzen Tag.'],
      ['Danke für eine Sache', 'Auch an schweren Tagen.'],
    ],
    en: [
      ['Be quiet first', 'One minute is enough.'],
      ['One sentence will do', 'It doesn’t take big words.'],
      ['Take one verse with you', 'All through the day.'],
      ['Give thanks for one thing', 'On hard days too.'],
    ],
  },
  {
    words: about('buch~ bücher lesen~ lese~ book~ books~ reading roman~ novel'),
    photos: photos('collage-13 collage-05 collage-20 collage-16 collage-09 collage-07'),
    de: [
      ['Zehn Seiten am Tag', 'Mehr braucht es nicht.'],
      ['Leg es aufs Kopfkissen', 'Dann liest du, statt zu scrollen.'],
      ['Brich ab, was dich langweilt', 'Das nächste wartet schon.'],
      ['Leih es weiter', 'Und redet danach darüber.'],
    ],
    en: [
      ['Ten pages a day', 'That’s all it takes.'],
      ['Leave it on your pillow', 'You’ll read instead of scrolling.'],
      ['Quit the boring ones', 'The next one is waiting.'],
      ['Pass it on', 'And talk about it afterwards.'],
    ],
  },
  {
    words: about('schallplatte plattenspieler vinyl record.player'),
    photos: photos('dates-04 hobbies-02 dates-03 dates-05 late-09 dates-06'),
    de: [
      ['Fang mit einer an', 'Mit der, die du auswendig kennst.'],
      ['Stöber auf Flohmärkten', 'Die besten Funde kosten fast nichts.'],
      ['Hör sie ganz durch', 'Seite A, Tee, Seite B.'],
      ['Lad jemanden ein', 'Zusammen klingt es noch besser.'],
    ],
    en: [
      ['Start with one', 'The one you know by heart.'],
      ['Dig through flea markets', 'The best finds cost next to nothing.'],
      ['Play it all the way through', 'Side A, tea, side B.'],
      ['Invite someone over', 'It sounds even better together.'],
    ],
  },
  {
    words: about('gitarre klavier guitar piano musik music singen sing~ singing'),
    photos: photos('hobbies-02 hobbies-03 hobbies-05 hobbies-04 hobbies-06 hobbies-01'),
    ...hobby,
  },
  {
    words: about(
      'garten gärtn garden balkon balcony pflanz plant~ plants~ planting houseplant rosen~ roses~ blume flower tomate tomato beet~ beete kräuter herbs~',
    ),
    photos: photos('hobbies-06 late-12 late-04 late-11 late-08 late-01'),
    de: [
      ['Erst fühlen, dann gießen', 'Ist die Erde noch feucht, warte einen Tag.'],
      ['Lieber scharf als stark', 'Saubere Schnitte heilen schneller.'],
      ['Schau jeden Tag kurz vorbei', 'So merkst du früh, was fehlt.'],
      ['Gib ihnen Zeit', 'Die schönste Blüte kommt selten zuerst.'],
    ],
    en: [
      ['Feel first, then water', 'If the soil is damp, wait a day.'],
      ['Sharp beats strong', 'Clean cuts heal faster.'],
      ['Drop by every day', 'You’ll notice early what’s missing.'],
      ['Give them time', 'The best bloom is rarely the first.'],
    ],
  },
  {
    words: about(
      'brettspiel gesellschaftsspiel kartenspiel spieleabend board.?game card.?game game.?night puzzle',
    ),
    photos: photos('rules-03 goal-01 dates-03 rules-06 rules-07 flags-01'),
    de: [
      ['Kurze Regeln gewinnen', 'Nach fünf Minuten sollte es losgehen.'],
      ['Handys weg, Snacks her', 'Mehr Vorbereitung braucht es nicht.'],
      ['Wer verliert, sucht aus', 'Das nächste Spiel nämlich.'],
      ['Eine Runde geht noch', 'Revanche gehört dazu.'],
    ],
    en: [
      ['Short rules win', 'You should be playing in five minutes.'],
      ['Phones away, snacks out', 'That’s all the prep you need.'],
      ['Loser picks', 'The next game, that is.'],
      ['One more round', 'Everyone deserves a rematch.'],
    ],
  },
  {
    words: about('fahrrad fahrräder radtour radfahr rennrad bike~ bikes~ biking bicycle cycling'),
    photos: photos('outdoor-1 italy-06 places-03 places-02 places-06 places-01'),
    de: [
      ['Luft, Licht, Bremsen', 'Fünf Minuten, bevor du losfährst.'],
      ['Ein Lappen und etwas Öl', 'Deine Kette dankt es dir sofort.'],
      ['Nimm die schöne Strecke', 'Sie dauert nur zehn Minuten länger.'],
      ['Fahr zu zweit', 'Dann sind auch die Berge kürzer.'],
    ],
    en: [
      ['Air, lights, brakes', 'Five minutes before you set off.'],
      ['A rag and a little oil', 'Your chain will thank you right away.'],
      ['Take the pretty road', 'It’s only ten minutes longer.'],
      ['Ride with a friend', 'Even the hills get shorter.'],
    ],
  },
  {
    words: about('malen zeichn paint draw~ drawing hobby hobbies basteln craft stricken knit töpfer pottery'),
    photos: photos('hobbies-03 hobbies-04 hobbies-07 hobbies-05 hobbies-02 hobbies-01'),
    ...hobby,
  },
  {
    words: about(
      'lern study studi prüfung exam~ exams~ klausur schule school uni~ universit fokus focus konzentr sprache~ language vokabel homework hausaufgabe',
    ),
    photos: photos('collage-20 collage-04 collage-15 collage-05 collage-13 collage-18'),
    de: [
      ['Nur fünf Minuten', 'Anfangen ist der schwerste Teil.'],
      ['Erklär es laut', 'Was du erklären kannst, hast du verstanden.'],
      ['Ein Thema, ein Timer', '25 Minuten, dann Pause.'],
      ['Hör auf, solange es läuft', 'Dann fängst du morgen gern wieder an.'],
    ],
    en: [
      ['Just five minutes', 'Starting is the hardest part.'],
      ['Explain it out loud', 'If you can explain it, you get it.'],
      ['One topic, one timer', '25 minutes, then a break.'],
      ['Stop while it’s going well', 'Tomorrow you’ll want to start again.'],
    ],
  },
  {
    words: about('haut~ hautpflege skin beauty make-?up haare~ hair~ pflege kosmetik nägel nails~'),
    photos: photos('skincheck-01 skincheck-02 apartment-03 collage-06 nook-02 nook-03'),
    de: [
      ['Weniger Produkte', 'Drei gute reichen meistens.'],
      ['Gib ihm vier Wochen', 'Vorher siehst du kaum einen Unterschied.'],
      ['Sanft ist schneller', 'Reiben und Rubbeln kosten nur Zeit.'],
      ['Abends zählt es am meisten', 'Auch wenn du müde bist.'],
    ],
    en: [
      ['Fewer products', 'Three good ones are usually enough.'],
      ['Give it four weeks', 'You won’t see much before that.'],
      ['Gentle wins', 'Scrubbing only costs you time.'],
      ['Evenings matter most', 'Even when you’re tired.'],
    ],
  },
  {
    words: about(
      'mode~ outfit kleid klamotten schrank garderobe fashion clothes wardrobe style~ wear~ anziehen',
    ),
    photos: photos('fashion-1 fashion-2 spending-02 budget-06 budget-05 spending-01'),
    de: [
      ['Trag, was du schon hast', 'Nur anders kombiniert.'],
      ['Drei Farben genügen', 'Dann passt alles zu allem.'],
      ['Probier es im Sitzen an', 'Bequem sieht immer besser aus.'],
      ['Ein Teil rein, eins raus', 'So bleibt der Schrank leicht.'],
    ],
    en: [
      ['Wear what you own', 'Just combine it differently.'],
      ['Three colors are enough', 'Then everything goes together.'],
      ['Try it on sitting down', 'Comfortable always looks better.'],
      ['One in, one out', 'It keeps your closet light.'],
    ],
  },
  {
    words: about(
      'aufräum ausmist ordnung putzen wohn zuhause möbel tidy declutter clean home~ apartment minimalis haushalt',
    ),
    photos: photos('nook-03 nook-01 nook-05 nook-02 nook-06 nook-04'),
    de: [
      ['Eine Schublade, nicht alles', 'Nach zehn Minuten bist du fertig.'],
      ['Alles bekommt einen Platz', 'Dann räumt es sich fast von allein auf.'],
      ['Musik an', 'Drei Lieder lang, dann ist Schluss.'],
      ['Lass eine Fläche leer', 'Sie macht den ganzen Raum ruhiger.'],
    ],
    en: [
      ['One drawer, not everything', 'You’ll be done in ten minutes.'],
      ['Give everything a place', 'Then it almost tidies itself.'],
      ['Turn the music on', 'Three songs, then stop.'],
      ['Keep one surface empty', 'It calms the whole room.'],
    ],
  },
  {
    words: about(
      'arbeit job~ jobs~ büro office work~ working karriere career chef~ boss~ meeting e-?mail bewerb interview produktiv productiv homeoffice selbstständig freelanc business kunden client to-?do',
    ),
    photos: photos('collage-01 collage-18 collage-08 collage-07 collage-15 collage-04'),
    de: [
      ['Das Wichtigste zuerst', 'Noch vor dem Posteingang.'],
      ['Sag einmal Nein', 'Freundlich, kurz, ohne Ausrede.'],
      ['Eine Pause ohne Bildschirm', 'Danach geht es doppelt so schnell.'],
      ['Mach pünktlich Schluss', 'Morgen ist auch noch ein Tag.'],
    ],
    en: [
      ['Most important thing first', 'Before you open your inbox.'],
      ['Say no once', 'Friendly, short, no excuses.'],
      ['Take a break off screen', 'Everything goes faster afterwards.'],
      ['Finish on time', 'Tomorrow is another day.'],
    ],
  },
  {
    words: about(
      'morgen~ morgens morgenroutine morning aufsteh wake~ handy bildschirm phone screen offline tag~ day~ start(?:e|en)?~ routine gewohnheit habit',
    ),
    photos: photos('late-09 late-12 late-11 late-04 late-01 late-08'),
    de: [
      ['Das Handy bleibt liegen', 'Die ersten zehn Minuten gehören dir.'],
      ['Fenster auf', 'Dreimal tief durchatmen.'],
      ['Ein Glas Wasser', 'Noch vor dem ersten Kaffee.'],
      ['Ein Satz für heute', 'Was soll am Abend geschafft sein?'],
    ],
    en: [
      ['Leave your phone alone', 'The first ten minutes are yours.'],
      ['Open the window', 'Three deep breaths.'],
      ['A glass of water', 'Before the first coffee.'],
      ['One sentence for today', 'What should be done by tonight?'],
    ],
  },
  {
    words: about(
      'stress ruhe~ ruhig pause achtsam angst sorgen gelassen calm quiet anxi mindful meditat burnout overwhelm überforder entspann relax',
    ),
    photos: photos('slowdown-05 mindful-2 slowdown-03 slowdown-01 mindful-1 slowdown-02'),
    de: [
      ['Atme länger aus als ein', 'Vier Sekunden ein, sechs aus.'],
      ['Eins nach dem anderen', 'Der Rest darf warten.'],
      ['Geh kurz nach draußen', 'Einmal um den Block genügt.'],
      ['Du musst nicht alles schaffen', 'Heute reicht weniger.'],
    ],
    en: [
      ['Breathe out longer than in', 'Four seconds in, six out.'],
      ['One thing at a time', 'The rest can wait.'],
      ['Step outside', 'Once around the block is enough.'],
      ['You don’t have to do it all', 'Less is enough today.'],
    ],
  },
]

/** "5 mistakes when buying a used car" */
export const mistakes: IdeaLines = {
  photos: photos('rules-08 rules-07 rules-01 rules-04 rules-06 rules-05'),
  de: [
    ['Alles auf einmal wollen', 'Nimm dir eine Sache vor, nicht fünf.'],
    ['Niemanden fragen', 'Irgendwer hat das alles schon hinter sich.'],
    ['Auf den perfekten Moment warten', 'Er kommt selten von allein.'],
    ['Nach dem ersten Fehler aufhören', 'Der zweite Versuch klappt oft besser.'],
  ],
  en: [
    ['Wanting it all at once', 'Pick one thing, not five.'],
    ['Not asking anyone', 'Someone has already been through it.'],
    ['Waiting for the perfect moment', 'It rarely comes by itself.'],
    ['Quitting after one slip', 'The second try often goes better.'],
  ],
}

/** For ideas on something else. */
export const anything: IdeaLines = {
  photos: photos('late-12 late-06 late-04 late-11 late-08 late-01'),
  de: [
    ['Fang klein an', 'Ein erster Schritt reicht für heute.'],
    ['Mach es dir leicht', 'Was Spaß macht, machst du wieder.'],
    ['Es muss nicht perfekt sein', 'Nur deins.'],
    ['Erzähl jemandem davon', 'Zu zweit bleibt man eher dran.'],
  ],
  en: [
    ['Start small', 'One first step is enough for today.'],
    ['Make it easy', 'You’ll repeat what you enjoy.'],
    ['It doesn’t have to be perfect', 'It just has to be yours.'],
    ['Tell someone about it', 'It’s easier to keep going together.'],
  ],
}

/** What somebody tells of themselves. */
export const story: IdeaLines = {
  ends: 'reply',
  photos: photos('outdoor-1 places-03 freeze-06 places-01 freeze-05 places-02'),
  de: [
    ['Es kam nicht über Nacht', 'Der Gedanke war schon lange da.'],
    ['Der Anfang war das Schwerste', 'Danach wurde es leichter.'],
    ['Ich würde es wieder tun', 'Nur vielleicht etwas früher.'],
    ['Und du?', 'Erzähl mir deine Geschichte.'],
  ],
  en: [
    ['It didn’t happen overnight', 'The thought had been there for a while.'],
    ['The start was the hardest part', 'After that it got easier.'],
    ['I’d do it again', 'Maybe just a little sooner.'],
    ['What about you?', 'Tell me your story.'],
  ],
}

/** "Our wedding in the mountains" */
export const moment: IdeaLines = {
  ends: 'reply',
  photos: photos('slowburn-06 late-09 late-06 late-05 late-01 late-07'),
  de: [
    ['Das musste ich dir zeigen', 'Weil es mir viel bedeutet.'],
    ['Wie ist es bei dir?', 'Erzähl mir davon.'],
    ['An wen denkst du gerade?', 'Schick es dieser Person.'],
    ['Möchtest du mehr davon sehen?', 'Sag einfach Ja.'],
  ],
  en: [
    ['I had to show you this', 'Because it means a lot to me.'],
    ['What’s it like for you?', 'Tell me about it.'],
    ['Who are you thinking of?', 'Send it to them.'],
    ['Want to see more?', 'Just say yes.'],
  ],
}

/** For what a brand tells of itself. */
export const ours: IdeaLines = {
  ends: 'visit',
  photos: photos('signoff-01 books-01 goal-02 resign-01 rules-03 goal-01'),
  de: [
    ['Frag uns ruhig danach', 'Wir erzählen gern mehr.'],
    ['Was meinst du dazu?', 'Deine Meinung zählt für uns.'],
    ['Erzähl es weiter', 'Deine Freunde wissen es noch nicht.'],
    ['Bleib dabei', 'Wir haben noch mehr vor.'],
  ],
  en: [
    ['Ask us about it', 'We’re happy to tell you more.'],
    ['What do you think?', 'Your opinion counts with us.'],
    ['Spread the word', 'Your friends don’t know yet.'],
    ['Stay with us', 'There’s more to come.'],
  ],
}

/** Some ideas say by their form what may follow, whatever they are about. */
export const forms: readonly IdeaSubject[] = [
  {
    // "My café is open on Sundays now", "20% off all candles until Sunday"
    ends: 'visit',
    words: about(
      '\\d+.?(?:%|prozent|percent).(?:auf|off|rabatt)~ rabatt.auf~ discount.on~ eröffn geöffnet offen~ tag.der.offenen öffnet öffnen ab~.sofort neueröffnung jetzt.neu opening open~ opens~ now.open launch introducing grand.opening',
    ),
    photos: photos('signoff-01 books-01 goal-02 resign-01 rules-03 goal-01'),
    de: [
      ['Komm vorbei', 'Wir freuen uns auf dich.'],
      ['Bring jemanden mit', 'Zu zweit ist es noch schöner.'],
      ['Sag uns, wie es war', 'Jede Rückmeldung hilft uns.'],
      ['Erzähl es weiter', 'Deine Freunde wissen es noch nicht.'],
    ],
    en: [
      ['Come by', 'We’d love to see you.'],
      ['Bring someone along', 'It’s even nicer together.'],
      ['Tell us how it was', 'Every word helps us.'],
      ['Spread the word', 'Your friends don’t know yet.'],
    ],
  },
  {
    // "Our new candle smells like rain"
    ends: 'visit',
    words: about('(?:unsere?|meine?).neue[rsn]?~ (?:our|my).new~'),
    photos: photos('signoff-01 books-01 goal-02 resign-01 rules-03 goal-01'),
    de: [
      ['Endlich ist es so weit', 'Wir konnten es kaum noch für uns behalten.'],
      ['Darin steckt viel Liebe', 'Und die eine oder andere lange Nacht.'],
      ['Was sagst du dazu?', 'Schreib es in die Kommentare.'],
      ['Erzähl es weiter', 'Deine Freunde wissen es noch nicht.'],
    ],
    en: [
      ['It’s finally here', 'We could hardly keep it to ourselves.'],
      ['Made with a lot of love', 'And one or two late nights.'],
      ['What do you think?', 'Tell us in the comments.'],
      ['Spread the word', 'Your friends don’t know yet.'],
    ],
  },
  {
    // "Thank you for 1,000 followers"
    ends: 'reply',
    words: about(
      'glückwunsch glückwünsche alles.gute~ danke~ happy.birthday happy.anniversary congratulations thank.you~ thanks~',
    ),
    photos: photos('budget-07 goal-02 flags-02 goal-01 signoff-01 flags-01'),
    de: [
      ['Von ganzem Herzen', 'Und das nicht nur heute.'],
      ['So etwas sagt man viel zu selten', 'Deshalb steht es jetzt hier.'],
      ['Wem möchtest du das auch sagen?', 'Schick es dieser Person.'],
      ['Auf alles, was noch kommt', 'Das Beste fängt gerade erst an.'],
    ],
    en: [
      ['From the bottom of my heart', 'And not just today.'],
      ['We say it far too rarely', 'That’s why it’s here now.'],
      ['Who else should hear it?', 'Send it to them.'],
      ['Here’s to what’s next', 'The best part is just beginning.'],
    ],
  },
  {
    // "Is an electric car worth it?"
    ends: 'reply',
    words: about('lohnt~ lohnen~ worth.it~ worth.the~'),
    photos: photos('selfgrowth-2 rules-07 rules-04 rules-03 rules-06 goal-01'),
    de: [
      ['Rechne ehrlich', 'Zähl alles mit, nicht nur den Preis.'],
      ['Probier es erst aus', 'Ein Tag sagt dir mehr als zehn Tests.'],
      ['Frag jemanden, der es kennt', 'Vor allem, was nervt.'],
      ['Und was sagt dein Bauch?', 'Schreib es in die Kommentare.'],
    ],
    en: [
      ['Do the honest math', 'Count everything, not just the price.'],
      ['Try it first', 'One day tells you more than ten reviews.'],
      ['Ask someone who knows', 'Especially about the annoying parts.'],
      ['What does your gut say?', 'Tell me in the comments.'],
    ],
  },
  {
    // "Why I quit my job at 40", "What moving to Lisbon taught me"
    words: about(
      'ich.*(?:kündig|gekündigt|umgezogen|ausgewandert|gelernt) (?:mir|mich).*(?:gezeigt|gelehrt|beigebracht|verändert) i.(?:quit|moved|left|learned)~ (?:taught|showed).me~ changed.my.life~',
    ),
    ...story,
  },
]

/** What some ideas show, though nothing is known to tell of them. */
export const scenes: readonly Pick<IdeaSubject, 'words' | 'photos'>[] = [
  {
    words: about(
      'bienen? bees?~ imker beekeep insekt insect schmetterling butterfl käfer tiere?~ animals?~ vögel vogel birds?~ flamingo',
    ),
    photos: photos('late-11 late-08 late-04 late-01 late-10 late-12'),
  },
  {
    words: about(
      'o[kc]topus oktopoden tintenfisch fische?~ fish meer~ meere ozean ocean sea~ seas~ hai~ haie~ shark wal~ wale~ whale qualle jellyfish tauch diving koralle coral aquarium',
    ),
    photos: photos('deep-02 deep-05 deep-04 deep-03 deep-06 deep-01'),
  },
  {
    words: about(
      'weltall universum weltraum space~ universe planet stern~ sterne stars?~ mond~ moon mars~ galaxi galax astro rakete rocket komet comet schwarze.löcher black.hole',
    ),
    photos: photos('rabbit-03 mystery-02 dusk-02 mystery-01 dusk-06 places-03'),
  },
  {
    words: about(
      'vulkan volcano berge?~ gebirge mountain natur~ nature wälder wald~ forest wüste desert wander hik(?:e|ing) erde~ earth~ geolog dinosaur steinzeit klippen insel island~ islands~',
    ),
    photos: photos('places-06 places-01 places-02 places-04 places-03 places-05'),
  },
  {
    words: about(
      'orte?~ ausflug ausflüge sehenswürdig viertel stadt~ städte places~ spots?~ neighbou?rhood city~ cities~ town~ (?:stunden|tage|hours|days).in~ day.trip things.to.(?:do|see)',
    ),
    photos: photos('dates-06 dates-05 dates-03 evening-1 dates-01 dates-04'),
  },
  {
    words: about('film~ filme~ filmabend serien?~ kino movie films?~ series~ cinema netflix'),
    photos: photos('slowburn-04 rabbit-05 slowburn-06 slowburn-02 slowburn-05 dates-02'),
  },
  {
    words: about('schnee snow winter~ weihnacht christmas advent frost eis~ kälte~ ski~ skiing'),
    photos: photos('freeze-07 freeze-03 freeze-02 freeze-01 freeze-06 freeze-08'),
  },
]

deepFreeze([subjects, mistakes, anything, ours, moment, story, forms, scenes])
