// Each of these runs in a page, before its own scripts.

/** What never stops moving makes every open window draw sixty pictures a second, and takes half the computer. */
export function stillOrnaments(): void {
  const sheet = new CSSStyleSheet()
  const ornaments = '.mascot *, .spinner, .skeleton, .toast-time, .status-progress-bar, .auto-busy-spinner'
  sheet.replaceSync(`${ornaments} { animation: none !important }`)
  document.adoptedStyleSheets.push(sheet)
}

/**
 * Whatever moves takes as long as ever, but shows its end at once, so that a press finds it there. Only what changes its
 * looks under the pointer takes no time, since every press does that twice. Both say so by name: a rule for every element
 * made each of them cost a third more to style.
 */
export function drawOnlyEnds(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(':root { --time-hover: 0s !important; --ease: step-start !important }')
  document.adoptedStyleSheets.push(sheet)
}

/**
 * Nobody looks at these windows, and drawing them took more than a tenth of what a test computes. The page is loaded, laid
 * out and pressed as ever, but see-through as a whole. Whoever takes a picture of it gives it `html { opacity: 1 }`.
 * As a layer of its own, it is left out; as a part of the window's, each page that opens draws its whole ground twice.
 */
export function drawNothing(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('html { opacity: 0; will-change: opacity }')
  document.adoptedStyleSheets.push(sheet)
}
