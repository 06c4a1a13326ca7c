import type { JsonRecord } from '../../src/models/core/json.ts'
import { startLocale } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import {
  type AiChoices,
  type BrandRoutesOptions,
  createBrandRoutes,
  createSettingsFor,
  type SettingsFor,
} from './brand-routes.ts'
import { type BrandSettings, createBrandSettings } from './settings.ts'

interface BrandsOptions extends Pick<BrandRoutesOptions, 'projection' | 'media' | 'onChanged'> {
  core: ServiceCore
  ai: AiChoices & { repairedChoice: (settings: JsonRecord) => JsonRecord }
}

export interface Brands extends BrandSettings {
  settingsFor: SettingsFor
  routes: RouteHandler
}

export function createBrands({ core, ai, projection, media, onChanged }: BrandsOptions): Brands {
  const { store, now } = core
  const settings = createBrandSettings({ store, startLocale, repairedAiChoice: ai.repairedChoice, now })
  return {
    ...settings,
    settingsFor: createSettingsFor({ settings, ai }),
    routes: createBrandRoutes({ store, settings, ai, projection, media, now, onChanged }),
  }
}
