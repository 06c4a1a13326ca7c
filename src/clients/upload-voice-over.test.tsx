import { expect, test } from 'vitest'
import { uploadVoiceOver } from './video-studio-client.ts'

test('what cannot be read as a recording, such as a folder, is refused in the words of this program', async () => {
  const folder = await navigator.storage.getDirectory()
  const handle = await folder.getFileHandle('Take.wav', { create: true })
  const writer = await handle.createWritable()
  await writer.write('sound')
  await writer.close()
  const file = await handle.getFile()
  await folder.removeEntry('Take.wav')
  await expect(uploadVoiceOver(file)).rejects.toThrow('Die Audiodatei konnte nicht gelesen werden.')
})
