/** What the results say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
