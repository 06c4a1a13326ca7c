// Loaded into a started service: requests to AI providers go to the fakes of the test that started it.

const fakes = process.env.FAKE_PROVIDERS
/** Fakes of their own, by host. */
const ownFakes: Record<string, string> = JSON.parse(process.env.FAKE_HOSTS ?? '{}')
const realFetch = fetch

globalThis.fetch = (input, init) => {
  const address = String(input)
  const host = URL.parse(address)?.host ?? ''
  return realFetch(address.replace('https://', `${ownFakes[host] ?? fakes}/`), init)
}
