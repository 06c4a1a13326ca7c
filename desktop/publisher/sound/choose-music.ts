import type { PhotoManifest } from '../../../src/models/publishing/desktop-run.ts'
import type { PageDriver } from '../driver/page-driver.ts'
import { chooseMusicLegacy, type OmittedMusic } from './instagram-music.ts'
import { chooseTikTokMusic, type MusicOptions, type MusicRecord } from './sound-choice.ts'

export type PostMusic = MusicRecord | OmittedMusic

export async function chooseMusic(
  driver: PageDriver,
  manifest: PhotoManifest,
  options: MusicOptions,
): Promise<PostMusic | undefined> {
  return manifest.platform === 'instagram'
    ? chooseMusicLegacy(driver, manifest)
    : chooseTikTokMusic(driver, manifest, options)
}
