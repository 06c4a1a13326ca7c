/** What settings, channels and help say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
