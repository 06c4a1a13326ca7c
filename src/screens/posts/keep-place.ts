/** Whoever works by keyboard goes on beside the card that an action takes out of the list. */
export async function keepPlace(
  list: HTMLElement | null,
  id: string,
  action: Promise<unknown>,
): Promise<void> {
  const place = [...(list?.children ?? [])].findIndex((item) => item.id === id)
  await action
  requestAnimationFrame(() => {
    if (document.activeElement !== document.body) return
    const cards = list?.isConnected ? list.children : []
    const next = cards[Math.min(place, cards.length - 1)] ?? document.querySelector('main')
    const target = next?.matches('li') ? next.querySelector('button') : next
    if (target instanceof HTMLElement) target.focus({ preventScroll: true })
  })
}
