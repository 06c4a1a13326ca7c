/** In the data folder: the service that the desktop program has, with its nonce only while nobody answers for it. */
export const SERVICE_NOTE = 'local-service.json'
