// Which taps keep people waiting? npx tsx bench/taps.ts URL ACCOUNT PATH [name …]
// Opens the page on a new device and again on one that knows it, then presses what bears each name, one after the other:
//   npx tsx bench/taps.ts http://127.0.0.1:7000 kiemnghiem /app-chatluong "Nhận mẫu" "Kết quả SVR"
// Prints the three longest tasks, in ms of a weak phone; people notice more than 100. `DESK=1`: at a desk. `EXPLAIN=100`
// names the functions behind longer ones. A first opening and a second one differ: name a tab twice.
import { setTimeout as pause } from 'node:timers/promises'
import { deviceOf } from './device'

const [url, as, path, ...names] = process.argv.slice(2)
if (!url || !as || !path) throw new Error('npx tsx bench/taps.ts URL ACCOUNT PATH [name …]')
const { DESK, EXPLAIN } = process.env
const device = await deviceOf(url, as, { desk: !!DESK, ...(EXPLAIN && { explain: Number(EXPLAIN) }) })

/** Runs in the page: in the dialog that is in front, if there is one. */
const find = (name: string) => `(() => {
  const front = [...document.querySelectorAll('[aria-modal=true]')].at(-1) ?? document
  const all = [...front.querySelectorAll('button, a, summary, [role=tab]')]
  return all.find((one) => one.offsetParent && (one.textContent + one.title + one.ariaLabel).includes(${JSON.stringify(name)}))
})()`

/** `click()` would be a press by the keyboard, after which some sheets are drawn whole. */
const finger = `new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 })`

/** Ten years take a while to arrive; what the page still does for them would count as the tap's. */
async function comes(name: string) {
  for (let tries = 0; !(await device.run(`!!${find(name)}`)); tries++) {
    if (tries > 60) throw new Error(`Not there: ${name}`)
    await pause(1000)
  }
  await pause(2000)
}

try {
  await device.tap(`${path}, a new device`, () => device.open(path), 6000)
  await device.tap(`${path}, the device knows it`, () => device.open(path), 6000)
  for (const name of names) {
    await comes(name)
    await device.tap(name, () => device.run(`${find(name)}.dispatchEvent(${finger})`), 2500)
  }
} finally {
  await device.end()
}
