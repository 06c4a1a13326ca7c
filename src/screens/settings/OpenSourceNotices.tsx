import './OpenSourceNotices.css'
import { ChevronDown } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'

// What the app shows or runs itself. All further libraries are listed in the file that the build writes.
const NOTICES = [
  {
    name: 'Codex CLI 0.162.1',
    holder: 'OpenAI',
    license: 'Apache License 2.0',
    url: 'https://github.com/openai/codex',
    file: 'codex-runtime/LICENSE',
  },
  {
    name: 'React 19',
    holder: 'Meta Platforms, Inc. and affiliates',
    license: 'MIT License',
    url: 'https://github.com/facebook/react',
    file: 'DEPENDENCY-LICENSES.txt',
  },
  {
    name: 'Lucide',
    holder: 'Lucide Icons and Contributors',
    license: 'ISC License',
    url: 'https://github.com/lucide-icons/lucide',
    file: 'DEPENDENCY-LICENSES.txt',
  },
  {
    name: 'Inter',
    holder: 'The Inter Project Authors',
    license: 'SIL Open Font License 1.1',
    url: 'https://github.com/rsms/inter',
    file: 'fonts/OFL-inter.txt',
  },
]

export function OpenSourceNotices(): JSX.Element {
  const { t } = useLocale()
  return (
    <details className="open-source">
      <summary className="about-row">
        {t('Open-Source-Lizenzen')}
        <Icon icon={ChevronDown} />
      </summary>
      <ul>
        {NOTICES.map(({ name, holder, license, url, file }) => (
          <li key={name}>
            <span lang="en">
              <strong>{name}</strong> · © {holder} · {license}
            </span>
            <small>
              {url} · {t('Lizenztext im App-Paket: {file}', { file })}
            </small>
          </li>
        ))}
      </ul>
      <p>{t('Weitere Bibliotheken: DEPENDENCY-LICENSES.txt im App-Paket.')}</p>
    </details>
  )
}
