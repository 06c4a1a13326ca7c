import { threadId } from 'node:worker_threads'

const { BroadcastChannel } = globalThis

// Windows speak to each other, across all threads of a process: those of one test file are heard by no other.
globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(`${threadId}:${name}`)
  }
}
