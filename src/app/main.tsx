import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

// Loads beside the first page; without it the interface is German.
const englishTexts = import('../locales/english-texts.ts').catch(() => undefined)

const root = document.getElementById('root')
if (root) englishTexts.then(() => createRoot(root).render(<StrictMode>Radarez</StrictMode>))
