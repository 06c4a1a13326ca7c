// Answers the name `electron` with the stand-in. Loaded before the program: node --import ./desktop/standin/register.js …
import { registerHooks } from 'node:module'

const standin = new URL('./index.ts', import.meta.url).href

registerHooks({
  resolve(specifier, context, nextResolve) {
    if (specifier === 'electron') return { url: standin, shortCircuit: true }
    return nextResolve(specifier, context)
  },
})
