/** German words that a search finds a guide by, besides its text. Never shown. */
export const GUIDE_WORDS: Readonly<Record<string, string>> = {
  'first-slideshow': 'start anfang neu idee stil storyboard vorlage erstellen editor posten',
  'viral-remix': 'entdecken viral remix eigene version xn outlier trend vorlage',
  automation: 'automation autopilot zeitplan morgens abends freigabe planen täglich',
  assistant: 'assistent zavudad chat befehl sprechen hilfe ki agent',
  channels: 'kanäle konto verbinden tiktok instagram youtube marke profil anmelden',
  'publishing-status':
    'status veröffentlichen angenommen prüfung hochgeladen youtube verarbeitet braucht dich live geplant unklar',
  'image-limit': 'limit bild-limit kontingent erreicht chatgpt abo fotos pinterest eigene fehler 429',
  'chatgpt-usage': 'chatgpt abo plus pro max limit nutzung wie viel bilder kosten api key kontingent',
}
