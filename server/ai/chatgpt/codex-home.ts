import { chmod, mkdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'

const config = `# Managed by Radarez. ChatGPT sign-in only, credentials in this folder.
cli_auth_credentials_store = "file"
forced_login_method = "chatgpt"
check_for_update_on_startup = false
`

/** Makes the folder in which the Codex program keeps its sign-in. The user's own one is never touched. */
export async function prepareCodexHome(home: string): Promise<void> {
  const usersOwn = join(homedir(), '.codex')
  const trueUsersOwn = await realpath(usersOwn).catch(() => usersOwn)
  const refuse = (folder: string) => {
    if (folder === usersOwn || folder === trueUsersOwn) {
      throw new AppError('Der ChatGPT-Datenordner darf nicht ~/.codex sein.')
    }
  }
  refuse(resolve(home))
  await mkdir(home, { recursive: true, mode: 0o700 })
  refuse(await realpath(home))
  await chmod(home, 0o700).catch(() => {})
  await writeFile(join(home, 'config.toml'), config, { flag: 'wx', mode: 0o600 }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
}

export interface PlanAccount {
  plan: string | null
  planLabel: string | null
  email: string | null
}

export const unknownAccount: PlanAccount = { plan: null, planLabel: null, email: null }

const planLabels = new Map([
  ['free', 'Free'],
  ['go', 'Go'],
  ['plus', 'Plus'],
  ['pro', 'Pro'],
  ['prolite', 'Pro'],
  ['team', 'Business'],
  ['business', 'Business'],
  ['enterprise', 'Enterprise'],
  ['edu', 'Edu'],
])

/** Plan and address of the signed-in account. Of its tokens nothing else is read, and none leaves this file. */
export async function readPlanAccount(authFile: string): Promise<PlanAccount> {
  const claims = identityClaims(parseRecord(await readFile(authFile, 'utf8').catch(() => '')))
  const { chatgpt_plan_type: type } = recordOf(claims['https://api.openai.com/auth'])
  const plan = typeof type === 'string' && type ? type.toLowerCase().slice(0, 40) : null
  const { email } = claims
  const isAddress = typeof email === 'string' && /^[^\s@]{1,64}@[^\s@]{1,190}$/.test(email)
  return {
    plan,
    planLabel: plan && (planLabels.get(plan) ?? plan.charAt(0).toUpperCase() + plan.slice(1)),
    email: isAddress ? email : null,
  }
}

function identityClaims(auth: JsonRecord): JsonRecord {
  const { id_token: token } = recordOf(auth.tokens)
  const jwt = typeof token === 'string' ? token : recordOf(token).raw_jwt
  const payload = typeof jwt === 'string' ? jwt.split('.')[1] : undefined
  return parseRecord(Buffer.from(payload ?? '', 'base64url').toString('utf8'))
}

function parseRecord(text: string): JsonRecord {
  try {
    return recordOf(JSON.parse(text))
  } catch {
    return {}
  }
}
