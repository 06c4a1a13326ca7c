export default {
  'Das freigegebene Reel fehlt oder hat eine andere Größe als freigegeben.': 'The approved reel is missing, or its size is not the approved one.',
  'Das Ergebnis des vorigen Kanals ließ sich noch nicht speichern. Für diesen Kanal wurde nichts gesendet.': 'The previous channel’s result couldn’t be saved yet. Nothing was sent for this channel.',
}
