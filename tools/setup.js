// Brings a fresh clone to the state in which everything runs. Uses only what comes with Node.
import { execSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

const versions = (file) => {
  if (!existsSync(file)) return {}
  const { packages } = JSON.parse(readFileSync(file, 'utf8'))
  return Object.fromEntries(
    Object.entries(packages)
      .filter(([path, entry]) => path && !entry.optional)
      .map(([path, entry]) => [path, entry.version]),
  )
}
const wanted = versions('package-lock.json')
const present = versions('node_modules/.package-lock.json')
if (Object.entries(wanted).some(([path, version]) => present[path] !== version)) {
  console.log('Installing packages…')
  execSync('npm ci --no-audit --no-fund', { stdio: 'inherit' })
}

if (process.argv.includes('--browser') && !process.env.CHROMIUM) {
  const found = ['chromium-headless-shell', 'chromium', 'google-chrome'].some(
    (name) => spawnSync('which', [name]).status === 0,
  )
  if (!found && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log('Installing a browser for the journeys…')
    const packages = 'chromium-headless-shell fonts-liberation fonts-noto-color-emoji'
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('sh', ['-c', `apt-get update -qq && apt-get install -y -qq --no-install-recommends ${packages}`], {
      env,
      stdio: ['ignore', 'ignore', 'inherit'],
    })
  }
}
