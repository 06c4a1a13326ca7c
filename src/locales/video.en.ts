/** What the video studio and its service say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
