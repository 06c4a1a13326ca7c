/**
 * What a phone hears once its pairing has ended. It stands here because the interface must be able to say it in English
 * by itself: from then on, the computer gives a phone no more texts.
 */
export const UNPAIRED = 'Bitte kopple dein Handy erneut über den QR-Code auf dem Mac.'
