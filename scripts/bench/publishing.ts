/*
 * Compares how fast the publisher prepares the pictures of a post with how fast sharp alone
 * encodes them. Ten tall and ten shorter photos are drawn once, before any clock runs, and both
 * sides work on these same 20. Each side reports pictures per second, so the comparison is one of
 * rates.
 */
import sharp from 'sharp'
import { aDraft, aReviewedRequest, openPublishingRoom } from '../../tests/support/publishing.ts'
import { type Benchmark, compareRates } from './compare.ts'

const slideCount = 10
/** As many as the service encodes at once. */
const atOnce = 4

/** As busy as a photo. */
async function drawPhoto(number: number, height: number): Promise<Buffer> {
  // Brightness and blur rise with the number, from 90 and 2 to 162 and 2.9, so no two slides look
  // the same.
  const noise = { type: 'gaussian', mean: 90 + number * 8, sigma: 60 } as const
  return sharp({ create: { width: 1080, height, channels: 3, background: '#000', noise } })
    .blur(2 + number / 10)
    .png()
    .toBuffer()
}

/** Preparing a post for TikTok and Instagram, against the image library encoding the same files. */
export async function publishingBenchmark(): Promise<Benchmark[]> {
  const numbers = Array.from({ length: slideCount }, (_slide, index) => index)
  const tall = await Promise.all(numbers.map((number) => drawPhoto(number, 1920)))
  const cut = await Promise.all(numbers.map((number) => drawPhoto(number, 1350)))
  const address = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`
  const room = await openPublishingRoom()
  const slides = numbers.map((number) => ({ title: `Slide ${number}`, body: 'Text' }))
  room.store.put('draft', aDraft({ slides }))
  const request = await aReviewedRequest({
    images: tall.map(address),
    instagramImages: cut.map(address),
  })
  let round = 0

  async function rate(work: () => Promise<unknown>): Promise<number> {
    const startedAt = performance.now()
    await work()
    // Both formats count: 20 pictures in 4000 ms are 5 per second.
    return ((2 * slideCount) / (performance.now() - startedAt)) * 1000
  }

  try {
    const benchmark = await compareRates({
      name: 'upload images of a post',
      unit: 'pictures/s',
      rounds: 5,
      atLeast: 0.77,
      // The counter gives every call a query of its own, Jazz 1, Jazz 2 and so on, so no request
      // is repeated.
      ours: () => rate(() => room.publisher.prepare({ ...request, musicQuery: `Jazz ${++round}` })),
      bare: () =>
        rate(async () => {
          // One iterator for all four loops: each takes the next picture as soon as it is free,
          // and none is encoded twice. An array in its place would make every loop encode all 20.
          const waiting = [...tall, ...cut].values()
          await Promise.all(
            Array.from({ length: atOnce }, async () => {
              for (const bytes of waiting) {
                await sharp(bytes).jpeg({ quality: 92, chromaSubsampling: '4:4:4', mozjpeg: true }).toBuffer()
              }
            }),
          )
        }),
    })
    return [benchmark]
  } finally {
    await room.close()
  }
}
