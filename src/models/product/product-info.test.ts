import { expect, test } from 'vitest'
import manifest from '../../../package.json' with { type: 'json' }
import '../../locales/english-texts.ts'
import { translate } from '../../locales/translate.ts'
import {
  INTERFACE_VERSION,
  PRODUCT_CONTACT,
  PRODUCT_LEGAL_STATUS,
  productHelpSections,
  productPrivacySections,
  productTermsSections,
} from './product-info.ts'

test('every text of the about area is shown in English, with the provider filled in', () => {
  const sections = [...productPrivacySections, ...productTermsSections, ...productHelpSections]
  const texts = [
    PRODUCT_CONTACT.address,
    PRODUCT_LEGAL_STATUS,
    ...sections.flatMap(({ title, body }) => [title, body]),
  ]
  const sameInBoth = ['Support', 'Updates']
  expect(texts.filter((text) => translate('en', text) === text && !sameInBoth.includes(text))).toEqual([])
  expect(translate('en', productPrivacySections[0]!.body)).toBe(
    `${PRODUCT_CONTACT.name}, ${PRODUCT_CONTACT.address.replace('Deutschland', 'Germany')}, is responsible for your data. Send privacy questions and requests about your rights to ${PRODUCT_CONTACT.email}.`,
  )
})

test('the interface names the version that is built', () => {
  expect(INTERFACE_VERSION).toBe(manifest.version)
})
