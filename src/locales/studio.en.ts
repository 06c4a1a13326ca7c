/** What the editor says. */
const texts: Readonly<Record<string, string>> = {
  '100 %': '100%',
}
export default texts
