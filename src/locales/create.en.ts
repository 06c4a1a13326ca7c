/** What the screens say that lead to a new slideshow. */
const texts: Readonly<Record<string, string>> = {}
export default texts
