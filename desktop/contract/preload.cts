const { contextBridge, ipcRenderer } = require('electron') as typeof import('electron')

contextBridge.exposeInMainWorld('contract', {
  argument: process.argv.find((argument) => argument.startsWith('--contract=')),
  echo: (value: unknown) => ipcRenderer.invoke('contract:echo', value),
  refuse: () => ipcRenderer.invoke('contract:refuse'),
  onNews(callback: (news: unknown) => void) {
    const listener = (_event: unknown, news: unknown) => callback(news)
    ipcRenderer.on('contract:news', listener)
    return () => void ipcRenderer.removeListener('contract:news', listener)
  },
})

const tellPage: (value: boolean) => void = contextBridge.executeInMainWorld({
  func: () => (value: boolean) => {
    Object.assign(window, { toldByPreload: value })
  },
})
tellPage(true)
