/** What the publishing screens say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
