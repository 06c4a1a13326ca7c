// Loaded into a started service: the picture CDN leads to the fake pages of the test that started it.
import dns from 'node:dns/promises'
import https from 'node:https'
import { syncBuiltinESMExports } from 'node:module'

const publicAddress = { address: '192.88.99.7', family: 4 }
const realRequest = https.request

Object.assign(dns, { lookup: async () => [publicAddress] })
Object.assign(https, {
  request({ host, pathname, search }: URL, options: https.RequestOptions) {
    const local = new URL(pathname + search, `https://127.0.0.1:${process.env.FAKE_PICTURES}`)
    const headers = { ...options.headers, host }
    return realRequest(local, { ...options, headers, lookup: undefined, rejectUnauthorized: false })
  },
})
syncBuiltinESMExports()
