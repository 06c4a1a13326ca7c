const domain = 'radarez.example'

/** Who offers the product. Sample values stand here until the real ones are entered, here and nowhere else. */
export const provider = {
  name: 'Musterfirma',
  address: 'Musterstraße 1, 12345 Musterstadt',
  email: `support@${domain}`,
  domain,
}
