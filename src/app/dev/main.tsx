/*
 * Starts the developer's page: loads the English texts, applies the look named in the query,
 * copies the state styles and then mounts the page with its toast and menu hosts.
 */
import '../../kit/tokens.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { LocaleProvider } from '../../clients/LocaleProvider.tsx'
import { loadEnglish } from '../../clients/load-english.ts'
import { ContextMenuHost } from '../../kit/menus.tsx'
import { ToastHost } from '../../kit/toasts.tsx'
import { DevPage } from './DevPage.tsx'
import { showStates } from './show-states.ts'

// Every control, dialog and message in every state: /dev.html while the development server runs.
await loadEnglish()
const options = new URLSearchParams(location.search)
document.documentElement.classList.toggle('ds3-light', options.get('look') === 'light')
// Reads the style sheets once, so rules added after this call get no copy.
showStates()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <LocaleProvider>
      <DevPage options={options} />
      <ToastHost />
      <ContextMenuHost />
    </LocaleProvider>
  </StrictMode>,
)
