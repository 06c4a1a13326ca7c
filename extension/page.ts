/*
 * Connects the popup's form, buttons and checkbox with the worker. Each action goes through ask as
 * one message, and the worker's answer becomes the status line. The stored token decides at the
 * start whether the form or the work area shows, and later changes of the stored message reach the
 * status line through a listener.
 */
import '../src/locales/english-texts.ts'
import { setCurrentLocale, t } from '../src/locales/translate.ts'
import { textForm } from '../src/models/core/text.ts'
import type { WorkerAnswer, WorkerMessage } from './worker/schedule.ts'

// The small page behind the extension's button.

setCurrentLocale(navigator.language.startsWith('de') ? 'de' : 'en')
document.documentElement.lang = navigator.language

/**
 * The type argument is only a promise of the caller; what is checked is that the element exists.
 */
function byId<Type extends HTMLElement>(id: string): Type {
  const element = document.getElementById(id)
  if (!element) throw new Error(`page.html has no ${id}`)
  return element as Type
}

const [form, work, status] = [byId<HTMLFormElement>('connect'), byId('work'), byId('status')]
const [token, auto] = [byId<HTMLInputElement>('token'), byId<HTMLInputElement>('auto')]

byId('token-label').textContent = t('Kopplungscode')
byId('connect-button').textContent = t('Verbinden')
byId('run').textContent = t('Recherche starten')
byId('capture').textContent = t('Diese Seite übernehmen')
byId('auto-label').textContent = t('Automatische Recherche')
byId('reconnect').textContent = t('Neu verbinden')

function showWork(isConnected: boolean): void {
  form.hidden = isConnected
  work.hidden = !isConnected
}

/** False when the worker could not do it; the page says why either way. */
async function ask(message: WorkerMessage): Promise<boolean> {
  const buttons = document.querySelectorAll('button')
  // While an answer is awaited no button can send a second message. The finally below enables them
  // again even when sending fails.
  for (const button of buttons) button.disabled = true
  const answer: WorkerAnswer = await chrome.runtime.sendMessage(message).finally(() => {
    for (const button of buttons) button.disabled = false
  })
  status.textContent = t('error' in answer ? answer.error : answer.message)
  return 'message' in answer
}

form.onsubmit = async (event) => {
  event.preventDefault()
  // A refused code stays in the field, selected, so that typing replaces it.
  if (await ask({ type: 'connect', token: token.value.trim() })) showWork(true)
  else token.select()
}
byId('run').onclick = () => ask({ type: 'run' })
byId('capture').onclick = () => ask({ type: 'capture' })
byId('reconnect').onclick = () => {
  showWork(false)
  token.focus()
}
auto.onchange = () => ask({ type: 'auto', enabled: auto.checked })

// What a search reports while the page is open.
chrome.storage.onChanged.addListener(({ message }) => {
  // Changes of other stored keys arrive here too, without a message, and leave the status alone.
  if (message) status.textContent = t(textForm(message.newValue))
})

const stored = await chrome.storage.local.get(['token', 'autoResearch', 'message'])
// A stored code is enough to show the work area; whether the service still takes it shows with the
// next request.
showWork(Boolean(stored.token))
auto.checked = stored.autoResearch === true
status.textContent = t(textForm(stored.message))
