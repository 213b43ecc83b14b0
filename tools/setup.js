// Brings a fresh clone to the state in which everything runs. Uses only what comes with Node. `--all` for whoever changes the
// code: with the tools and tests, which a server does without.
import { execSync, spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'

const [major, minor] = process.versions.node.split('.').map(Number)
const runs = major >= 24 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)
const all = process.argv.includes('--all')
if (!runs || (major === 20 && !all)) {
  const why = runs ? 'gets no more security updates' : 'is none that the suite runs on'
  console.error(`Node.js ${process.version} ${why}: install 22 or 24 from https://nodejs.org`)
  if (!runs) process.exit(1)
}

/** A power cut may leave a file that was just written empty: then it is made anew. */
const read = (file) => {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}

/** Packages on their way in. */
const NEW = '.packages'

const versions = (file) => {
  const { packages = {} } = read(file)
  return Object.fromEntries(
    Object.entries(packages)
      .filter(([path, entry]) => path && !entry.optional && !entry.devOptional && (all || !entry.dev))
      .map(([path, entry]) => [path, entry.version]),
  )
}
const wanted = versions('package-lock.json')
const present = versions('node_modules/.package-lock.json')
if (Object.entries(wanted).some(([path, version]) => present[path] !== version)) {
  console.log('Installing packages…')
  // Beside those that are there: where the network breaks, these stay, and the version before still starts with them.
  rmSync(NEW, { recursive: true, force: true })
  mkdirSync(NEW)
  for (const file of ['package.json', 'package-lock.json']) copyFileSync(file, `${NEW}/${file}`)
  try {
    // Both said aloud: an environment meant for servers leaves the tools out by itself.
    const which = `--${all ? 'include' : 'omit'}=dev`
    execSync(`npm ci --prefix ${NEW} --no-audit --no-fund --loglevel=error ${which}`, { stdio: 'inherit' })
  } catch {
    console.error(
      'The packages could not be installed. Is there a line? Start again, or go back to the version before.',
    )
    process.exit(1)
  }
  if (existsSync('node_modules')) renameSync('node_modules', `${NEW}/old`)
  renameSync(`${NEW}/node_modules`, 'node_modules')
  rmSync(NEW, { recursive: true })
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
