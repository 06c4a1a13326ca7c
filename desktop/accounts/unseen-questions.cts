const { contextBridge } = require('electron') as typeof import('electron')

// A page that works behind the app must not open a box out of nowhere: it is answered as if everything was declined.
contextBridge.executeInMainWorld({
  func: () => {
    const { alert, confirm, prompt } = window
    window.alert = (...question) => (document.hasFocus() ? alert.apply(window, question) : undefined)
    window.confirm = (...question) => document.hasFocus() && confirm.apply(window, question)
    window.prompt = (...question) => (document.hasFocus() ? prompt.apply(window, question) : null)
  },
})
