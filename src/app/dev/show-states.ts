const states = { ':hover': '.show-hover', ':focus-visible': '.show-focus', ':focus': '.show-focus' }

/** Copies every rule for hover and focus to a class, so that a page can show a control in that state. */
export function showStates(): void {
  const copies: string[] = []
  for (const sheet of document.styleSheets) collect(sheet.cssRules, copies)
  const style = document.createElement('style')
  style.textContent = copies.join('\n')
  document.head.append(style)
}

function collect(rules: CSSRuleList, copies: string[]): void {
  for (const rule of rules) {
    if (!(rule instanceof CSSStyleRule)) continue
    let selector = rule.selectorText
    for (const [state, name] of Object.entries(states)) selector = selector.replaceAll(state, name)
    if (selector !== rule.selectorText) copies.push(`${selector} { ${rule.style.cssText} }`)
  }
}
