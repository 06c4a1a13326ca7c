/** What the publishing screens say. */
const texts: Readonly<Record<string, string>> = {
  '{platform}: Beschreibung {count} Bytes, max. {max}': '{platform}: description {count} bytes, max. {max}',
  'Der bisherige Beitrag kann schon online sein: {channels}': 'The earlier post may already be live: {channels}',
  'Ich habe im Konto nachgesehen und will trotzdem einen neuen Beitrag.': 'I checked the account and still want a new post.',
  'Dieser Beitrag kann schon online sein. Sieh zuerst im Konto nach, damit er nicht doppelt erscheint.': 'This post may already be live. Check the account first, so that it does not appear twice.',
  'Verlauf · {count} Veröffentlichungen': 'History · {count} publications',
  '{count} lokale Veröffentlichungen': '{count} local publications',
  'wird unwiderruflich aus Radarez gelöscht.': 'will be permanently deleted from Radarez.',
  'Dieser Beitrag liegt im Papierkorb. Stelle ihn zuerst wieder her.': 'This post is in the trash. Restore it first.',
  'Dein geplanter Beitrag zeigt noch die frühere Version.': 'Your planned post still shows the earlier version.',
  'Dieser Beitrag zeigt noch die frühere Version.': 'This post still shows the earlier version.',
  'Der Entwurf dieses Beitrags liegt im Papierkorb.': 'The draft of this post is in the trash.',
  'Eine neuere Version ist an seiner Stelle rausgegangen.': 'A newer version went out in its place.',
  'Entwurf geändert': 'Draft changed',
  'Entwurf gelöscht': 'Draft deleted',
  'Neue Version prüfen': 'Review new version',
  'Prüfung beenden': 'Stop checking',
  'Dieselben Slides gehen nur ein zweites Mal raus, wenn der bisherige Beitrag gelöscht ist.': 'The same slides only go out a second time once the earlier post is deleted.',
  'Dort gelöscht': 'Deleted there',
  'Ich habe diesen Beitrag auf allen Kanälen gelöscht.': 'I deleted this post on all channels.',
  'Ich habe ihn dort gelöscht. Neu senden': 'I deleted it there. Send again',
}
export default texts
