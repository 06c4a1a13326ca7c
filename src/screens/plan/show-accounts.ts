/** The page on which a brand's accounts are signed in. */
export function showAccounts(): void {
  location.hash = 'settings?section=accounts'
}
