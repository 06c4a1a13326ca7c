const { contextBridge, ipcRenderer } = require('electron') as typeof import('electron')

// A page that works behind the app must not open a box out of nowhere: it is answered as if everything was declined.
const setTypedByProgram: (typed: boolean) => void = contextBridge.executeInMainWorld({
  func: () => {
    const { alert, confirm, prompt } = window
    let isTypedByProgram = false
    const isLookedAt = () => document.hasFocus() && !isTypedByProgram
    window.alert = (...question) => (isLookedAt() ? alert.apply(window, question) : undefined)
    window.confirm = (...question) => isLookedAt() && confirm.apply(window, question)
    window.prompt = (...question) => (isLookedAt() ? prompt.apply(window, question) : null)
    return (typed: boolean) => {
      isTypedByProgram = typed
    }
  },
})
// Meanwhile the page believes that it has the keyboard.
ipcRenderer.on('typed-by-program', (_event, typed: boolean) => setTypedByProgram(typed))
