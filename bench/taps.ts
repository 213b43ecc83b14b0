// Which taps keep people waiting? npx tsx bench/taps.ts URL ACCOUNT PATH [name …]
// Opens the page on a new device and again on one that knows it, then presses what bears each name, one after the other:
//   npx tsx bench/taps.ts http://127.0.0.1:7000 kiemnghiem /app-chatluong "Nhận mẫu" "Kết quả SVR"
// Prints the three longest tasks, in ms of a weak phone; people notice more than 100. `DESK=1`: at a desk. `EXPLAIN=100`
// names the functions behind longer ones. A first opening and a second one differ: name a tab twice.
import { deviceOf } from './device'

const [url, as, path, ...names] = process.argv.slice(2)
if (!url || !as || !path) throw new Error('npx tsx bench/taps.ts URL ACCOUNT PATH [name …]')
const { DESK, EXPLAIN } = process.env
const device = await deviceOf(url, as, { desk: !!DESK, ...(EXPLAIN && { explain: Number(EXPLAIN) }) })

/** Runs in the page: in the dialog that is in front, if there is one. */
const press = (name: string) => `{
  const front = [...document.querySelectorAll('[aria-modal=true]')].at(-1) ?? document
  const all = [...front.querySelectorAll('button, a, summary, [role=tab]')]
  const found = all.find((one) => one.offsetParent && (one.textContent + one.title + one.ariaLabel).includes(${JSON.stringify(name)}))
  if (!found) throw new Error('Not there: ' + ${JSON.stringify(name)})
  found.click()
}`

try {
  await device.tap(`${path}, a new device`, () => device.open(path), 6000)
  await device.tap(`${path}, the device knows it`, () => device.open(path), 6000)
  for (const name of names) await device.tap(name, () => device.run(press(name)), 2500)
} finally {
  await device.end()
}
