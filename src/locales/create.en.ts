/** What the screens say that lead to a new slideshow. */
const texts: Readonly<Record<string, string>> = {
  '„{name}“ fehlt: {reason}': '“{name}” is missing: {reason}',
  '{count} Fotos fehlen: {reason}': '{count} photos are missing: {reason}',
  '{n} Bilder konnten nicht geladen werden.': "{n} images couldn't be loaded.",
  // Roles of slides, before their number.
  Tipp: 'Tip',
  Schritt: 'Step',
  Gelesen: 'Read',
  'Wird gelesen': 'Being read',
  Tonfall: 'Tone',
  Passt: 'Match',
  'Wie das Original': 'Like the original',
  Freigabe: 'Approval',
  'Dieses Storyboard wurde verworfen. Plane es neu.': 'This storyboard was discarded. Plan it again.',
  'Schreib sie neu oder ändere den Text.': 'Rewrite them or change the text.',
  '{list} sind nah am Original.': '{list} are close to the original.',
  '{list} bleiben auch nach einem zweiten Versuch nah am Original.': '{list} stay close to the original even after a second attempt.',
}
export default texts
