/** What the screens say that lead to a new slideshow. */
const texts: Readonly<Record<string, string>> = {
  '„{name}“ fehlt: {reason}': '“{name}” is missing: {reason}',
  '{count} Fotos fehlen: {reason}': '{count} photos are missing: {reason}',
  '{n} Bilder konnten nicht geladen werden.': '{n} images couldn’t be loaded.',
}
export default texts
