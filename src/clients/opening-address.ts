/** The address's end when the window opened: whoever asks for a page while the app still starts changes it. */
export const openingHash = typeof location === 'undefined' ? '' : location.hash
