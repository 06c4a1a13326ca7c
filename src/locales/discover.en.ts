/** What research and Discover say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
