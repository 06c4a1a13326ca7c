// Loaded into a started service: requests to AI providers go to the fakes of the test that started it.

const fakes = process.env.FAKE_PROVIDERS
const realFetch = fetch

globalThis.fetch = (input, init) => realFetch(String(input).replace('https://', `${fakes}/`), init)
