/** What the editor says. */
const texts: Readonly<Record<string, string>> = {}
export default texts
