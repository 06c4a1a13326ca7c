/** Words that say nothing about a topic. */
export const STOP_WORDS: ReadonlySet<string> = new Set(
  'a an and auf aus bei das der die ein eine fur im in ist mit nach oder of on the und von zu zum zur app apps website'.split(
    ' ',
  ),
)

/** Words that stand for each other in a search. */
export const TOPIC_FAMILIES: readonly string[][] = [
  'bibel bible scripture bibelverse bibleverse bibelvers bibelstelle bibelstudium biblestudy bibellesen biblereading',
  'lesen read reading bibellesen biblereading biblereadingguide howtoreadthebible bibleforbeginners',
  'studium study studying bibelstudium biblestudy',
  'gebet gebete beten pray prayer prayers praying',
  'christlich christian christentum christianity',
  'glaube glauben faith belief',
  'andacht devotion devotional gebet prayer',
  'rosenkranz rosary rosaries chaplet',
].map((family) => family.split(' '))
