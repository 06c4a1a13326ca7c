import { readFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'

/** Names of one page's two halves; nobody else on the page can guess them. */
export interface BridgeNames {
  /** DOM event from the page half to the isolated half. */
  call: string
  /** DOM event back. */
  answer: string
  /** The binding that exists only in the isolated world. */
  binding: string
  world: string
}

/**
 * Rebuilds in the page, frozen, what the preload exposes. Both halves talk by synchronous DOM events that carry
 * JSON text, because objects do not cross worlds.
 */
export function pageHalf({ call, answer }: BridgeNames): string {
  return `(() => {
  if (window !== window.top) return
  const [callEvent, answerEvent] = ${JSON.stringify([call, answer])}
  const callbacks = new Map(), waiting = new Map()
  let next = 1
  const encode = (value) => {
    if (typeof value !== 'function') return value === undefined ? { u: 1 } : { v: value }
    let id = [...callbacks].find(([, known]) => known === value)?.[0]
    if (!id) callbacks.set((id = next++), value)
    return { f: id }
  }
  const toError = (text) => new Error(text)
  const send = (message) => dispatchEvent(new CustomEvent(callEvent, { detail: JSON.stringify(message) }))
  const revive = (shape) => {
    if (shape.fn) return (...args) => {
      const id = next++
      let outcome
      waiting.set(id, (reply) => { outcome = reply })
      send({ id, fn: shape.fn, args: args.map(encode) })
      if (outcome?.later) return new Promise((resolve, reject) => waiting.set(id, (reply) => {
        waiting.delete(id)
        reply.error === undefined ? resolve(revive(reply.value)) : reject(toError(reply.error))
      }))
      waiting.delete(id)
      if (outcome?.error !== undefined) throw toError(outcome.error)
      return outcome ? revive(outcome.value) : undefined
    }
    if (shape.members) return Object.freeze(Object.fromEntries(shape.members.map(([key, value]) => [key, revive(value)])))
    return shape.value
  }
  addEventListener(answerEvent, (event) => {
    const message = JSON.parse(event.detail)
    if (message.run) send({ returned: encode((0, eval)('(' + message.run + ')()')) })
    else if (message.expose) Object.defineProperty(window, message.expose, {
      value: revive(message.shape), enumerable: true, configurable: false, writable: false })
    else if (message.callback) callbacks.get(message.callback)?.(...message.args.map(revive))
    else waiting.get(message.id)?.(message)
  })
})()`
}

/** Runs the unchanged preload file in the isolated world, with the two things it may require. */
export function isolatedHalf(
  names: BridgeNames,
  preloadFile: string,
  additionalArguments: readonly string[],
): string {
  const source = readFileSync(preloadFile, 'utf8')
  const preload = /\.[cm]?ts$/.test(preloadFile) ? stripTypeScriptTypes(source) : source
  return `(() => {
  if (window !== window.top) return
  const [callEvent, answerEvent, bindingName] = ${JSON.stringify([names.call, names.answer, names.binding])}
  const functions = new Map(), invocations = new Map(), listeners = new Map()
  let next = 1, returned
  const post = (message) => dispatchEvent(new CustomEvent(answerEvent, { detail: JSON.stringify(message) }))
  const describe = (value) => {
    if (typeof value === 'function') {
      const id = next++
      functions.set(id, value)
      return { fn: id }
    }
    if (value && Object.getPrototypeOf(value) === Object.prototype && Object.values(value).some((member) => typeof member === 'function' || typeof member === 'object'))
      return { members: Object.entries(value).map(([key, member]) => [key, describe(member)]) }
    return { value }
  }
  const plain = (value) => typeof value === 'function' ? describe(value) : { value }
  const decode = (argument) => 'u' in argument ? undefined : 'f' in argument
    ? (...args) => post({ callback: argument.f, args: args.map(plain) }) : argument.v
  const textOf = (error) => String(error?.message ?? error)
  addEventListener(callEvent, (event) => {
    const message = JSON.parse(event.detail)
    if (message.returned) return void (returned = decode(message.returned))
    const { id, fn, args } = message
    let result
    try { result = functions.get(fn)(...args.map(decode)) } catch (error) { return post({ id, error: textOf(error) }) }
    if (typeof result?.then !== 'function') return post({ id, value: plain(result) })
    post({ id, later: true })
    result.then((value) => post({ id, value: plain(value) }), (error) => post({ id, error: textOf(error) }))
  })
  globalThis.__deliver = (channel, args) => {
    for (const listener of [...(listeners.get(channel) ?? [])]) listener({ sender: ipcRenderer }, ...args)
  }
  globalThis.__settle = (id, ok, value) => {
    const invocation = invocations.get(id)
    invocations.delete(id)
    ok ? invocation?.resolve(value) : invocation?.reject(new Error(value))
  }
  const ipcRenderer = {
    invoke: (channel, ...args) => new Promise((resolve, reject) => {
      const id = next++
      invocations.set(id, { resolve, reject })
      globalThis[bindingName](JSON.stringify({ id, channel, args }))
    }),
    on(channel, listener) { listeners.set(channel, [...(listeners.get(channel) ?? []), listener]); return ipcRenderer },
    removeListener(channel, listener) {
      listeners.set(channel, (listeners.get(channel) ?? []).filter((known) => known !== listener))
      return ipcRenderer
    },
  }
  const contextBridge = {
    exposeInMainWorld: (name, api) => post({ expose: name, shape: describe(api) }),
    executeInMainWorld({ func }) {
      post({ run: String(func) })
      return returned
    },
  }
  const require = (name) => {
    if (name !== 'electron') throw new Error('The preload may require only electron, not ' + name)
    return { contextBridge, ipcRenderer }
  }
  const module = { exports: {} }, process = { argv: ${JSON.stringify(additionalArguments)} }
  ;(function (exports) {
${preload}
  })(module.exports)
})()`
}
