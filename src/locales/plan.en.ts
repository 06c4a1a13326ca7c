/** What the calendar and the automations say. */
const texts: Readonly<Record<string, string>> = {
  'Wähle einen Termin für „{title}“.': 'Choose a time for “{title}”',
  'Diese Automation wurde inzwischen gelöscht. Du kannst sie neu starten.': 'This automation has been deleted in the meantime. You can start it again.',
  'Gespeichert. Bereits geplante Beiträge bleiben im Kalender.': 'Saved. Posts that are already scheduled stay on the calendar.',
  'Öffne Radarez auf deinem Mac. Dann wird der Beitrag gesendet.': 'Open Radarez on your Mac. Then the post is sent.',
  'Neu bestätigen': 'Confirm again',
  'Bereits geplante Beiträge gehen noch raus, bis du ihren Termin unter Planen aufhebst.': 'Posts that are already scheduled still go out, until you unschedule them under Plan.',
  'Automation pausiert. Bereits geplante Beiträge gehen noch raus.': 'Automation paused. Posts that are already scheduled still go out.',
  'Automation gelöscht. Bereits geplante Beiträge gehen noch raus.': 'Automation deleted. Posts that are already scheduled still go out.',
  'Gespeichert. „{name}“ hat jetzt keine Postingzeiten mehr: Wähle dort neue.': 'Saved. “{name}” has no posting times left: choose new ones there.',
  'Shorts allein lassen sich nicht planen: Du sendest jeden selbst. Nimm TikTok oder Instagram dazu, damit sie von selbst rausgehen.': 'Shorts alone can’t be scheduled: you send each one yourself. Add TikTok or Instagram to have them go out by themselves.',
  'Gespeichert. „{name}“ macht Beiträge für alle ihre Kanäle um {times}.': 'Saved. “{name}” makes posts for all its channels at {times}.',
  'Gespeichert. „{name}“ macht Beiträge für alle ihre Kanäle um {times} an diesen Tagen: {days}.': 'Saved. “{name}” makes posts for all its channels at {times} on these days: {days}.',
  'Gespeichert. „{name}“ bleibt bei ihren eigenen Zeiten: {times}.': 'Saved. “{name}” keeps its own times: {times}.',
  'Gespeichert. „{name}“ nutzt jetzt nur noch {times}: Wähle dort neue Zeiten.': 'Saved. “{name}” now uses only {times}: choose new times there.',
  'Geplant. Der Short aus dem früheren Termin hat jetzt keinen Termin mehr.': 'Scheduled. The Short from the earlier slot has no time any more.',
  'Diese Automationen verwenden sie und nehmen ohne eine andere Sammlung danach die Fotos der Vorlage:': 'These automations use it. Without another collection, they will take the photos of their template:',
  'Diese Automationen verwenden sie und machen ohne eine andere Vorlage keine Entwürfe mehr:': 'These automations use it. Without another template, they will make no more drafts:',
}
export default texts
