// Which programs of a computer somebody installed for work, and which belong to Windows, its drivers and runtimes.
import type { InventoryGroups, Program } from '#records/it-assets'
import { byText } from '#utils/text'

const GUID_RE = /^\{?[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\}?$/i

const DRIVER_PUB_RE =
  /^(?:intel|realtek|nvidia|advanced micro devices|amd|qualcomm|atheros|synaptics|conexant|elan|mediatek|broadcom|dolby|waves audio|alps|goodix)\b/i

const COMPONENT_RE =
  /redistributable|\bruntime\b|webview2|\.net (?:framework|core|host|native)|asp\.net|\bsdk\b|directx|physx|vulkan|language pack|click-to-run|proofing tools|visual c\+\+|java auto updater|\bshared components\b/i

const SYS_SW_RE =
  /\bkb\d{6,}\b|^(?:security )?update for|hotfix|service pack|update (?:helper|health tools|assistant)|edge update|^microsoft (?:edge|onedrive)$|windows (?:pc health|installation assistant|subsystem)|\b(?:driver|chipset|firmware|bios)\b/i

const trimmed = (text: unknown) => String(text ?? '').trim()

export function isSysApp(program: Program) {
  const name = trimmed(program.name)
  const publisher = trimmed(program.publisher)
  return (
    !name ||
    GUID_RE.test(name) ||
    /^microsoft(?:windows)?\./i.test(name) ||
    publisher.startsWith('CN=') ||
    /^microsoft platform extensions$/i.test(publisher) ||
    /^osquery$/i.test(name) ||
    /google\\chrome|microsoft\\edge/i.test(publisher) ||
    DRIVER_PUB_RE.test(publisher) ||
    COMPONENT_RE.test(name) ||
    SYS_SW_RE.test(name)
  )
}

/** The name as it is shown, and the key by which parts and editions of one installation count once. */
function known(name: string) {
  const python = /^python\s+(\d+(?:\.\d+){1,2})/i.exec(name)
  if (python) return { shown: `Python ${python[1]} (64-bit)`, key: `python ${python[1]}` }
  const shown = name.replace(/(?<!\s)\s*-\s*[a-z]{2}-[a-z]{2}$/i, '')
  return { shown, key: shown.toLowerCase().replace(/(?<!\s)\s*\((?:x64|x86|64-bit|32-bit|64 bit|32 bit)\)$/, '') }
}

/** What people installed, each once, by name. */
export function installedApps(groups: InventoryGroups | undefined): Program[] {
  const apps = new Map<string, Program>()
  for (const program of groups?.software?.programs ?? []) {
    if (isSysApp(program)) continue
    const name = trimmed(program.name)
    const { shown, key } = known(name)
    if (apps.has(key)) continue
    const { version, publisher } = program
    apps.set(key, shown === name ? program : { name: shown, version, publisher })
  }
  return [...apps.values()].sort(byText(({ name }) => name))
}
