import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { env, InferenceSession, Tensor } from 'onnxruntime-web/wasm'
import sharp from 'sharp'
import type { Plane } from './subject-mask.ts'

/** Width and height of the picture that the model looks at. */
export const SUBJECT_SIDE = 320
const modelFile = fileURLToPath(new URL('./subject-model/u2netp.onnx', import.meta.url))

// Red, green and blue as the model was taught them.
const mean = [0.485, 0.456, 0.406]
const spread = [0.229, 0.224, 0.225]

/** How much each point of a photo belongs to its subject, from 0 to 1. Null when it has none. */
export async function findSubject(photo: string | Buffer): Promise<Plane | null> {
  env.wasm.numThreads = 1
  const session = await InferenceSession.create(await readFile(modelFile))
  const [input = ''] = session.inputNames
  const [output = ''] = session.outputNames
  const answer = await session.run({ [input]: await readInput(photo) })
  const mask = answer[output]?.data as Float32Array
  return isConvincing(mask) ? mask : null
}

async function readInput(photo: string | Buffer): Promise<Tensor> {
  const pixels = await sharp(photo)
    .autoOrient()
    .resize(SUBJECT_SIDE, SUBJECT_SIDE, { fit: 'fill' })
    .toColourspace('srgb')
    .removeAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer()
  const brightest = pixels.reduce((most, value) => Math.max(most, value), 1)
  const count = SUBJECT_SIDE ** 2
  const values = new Float32Array(3 * count)
  for (let index = 0; index < 3 * count; index++) {
    const channel = index % 3
    const value = pixels[index]! / brightest
    values[channel * count + Math.floor(index / 3)] = (value - mean[channel]!) / spread[channel]!
  }
  return new Tensor('float32', values, [1, 3, SUBJECT_SIDE, SUBJECT_SIDE])
}

/** Whether there is a subject at all, neither a speck nor nearly the whole picture, and with a clear outline. */
function isConvincing(mask: Plane): boolean {
  const inside = mask.filter((value) => value > 0.8).length
  const unsure = mask.filter((value) => value > 0.2 && value <= 0.8).length
  const share = inside / mask.length
  return share > 0.004 && share < 0.9 && unsure < inside
}
