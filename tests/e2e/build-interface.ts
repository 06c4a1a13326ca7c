import { execFileSync } from 'node:child_process'

/** The end-to-end tests run against the built interface, as a person does. */
export default function buildInterface(): void {
  if (process.env.RADAREZ_TEST_BUILT) return
  // The next start finds this build and keeps it.
  const env = { ...process.env, NODE_ENV: 'production' }
  execFileSync('npx', ['vite', 'build', '--logLevel', 'warn'], { env, stdio: 'inherit' })
}
