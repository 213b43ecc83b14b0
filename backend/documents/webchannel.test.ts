/*
 * Listens to a changing document over HTTP through one channel and checks that its answers end and
 * join up. A POST opens the channel with a query; `listen` then reads one whole answer into
 * `numbers` and `told`, and the next call acknowledges the last number read.
 */
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'

/** A page that only listens: it says what it has when it comes back for the next answer, and never before. */
test('an answer ends by itself, so that little is kept for a listening page, and nothing is lost between two', async () => {
  const { documents, identity, url } = await withBackend({ 'categoryTeams/a': { n: 0 } })
  const channel = `${url}/google.firestore.v1.Firestore/Listen/channel?VER=8`
  const database = 'projects/p/databases/(default)'
  const query = { parent: `${database}/documents`, structuredQuery: { from: [{ collectionId: 'categoryTeams' }] } }
  const body = new URLSearchParams({
    headers: `Authorization:Bearer ${identity.tokenFor('tester')}`,
    count: '1',
    ofs: '0',
    req0___data__: JSON.stringify({ database, addTarget: { targetId: 2, query } }),
  })
  const session = (await fetch(`${channel}&RID=1`, { method: 'POST', body })).headers.get('x-http-session-id')
  const numbers: number[] = []
  const told: string[] = []
  const listen = async () => {
    const answer = await fetch(`${channel}&RID=rpc&SID=${session}&AID=${numbers.at(-1) ?? 0}&CI=0`)
    let text = await answer.text()
    while (text) {
      const [length = ''] = text.split('\n', 1)
      // The length counts UTF-16 units, as `slice` does, so bytes would cut wrongly.
      const message = text.slice(length.length + 1, length.length + 1 + Number(length))
      text = text.slice(length.length + 1 + Number(length))
      for (const [number, what] of JSON.parse(message) as [number, unknown][]) {
        numbers.push(number)
        told.push(...(/"n":\{"integerValue":"(\d+)"/.exec(JSON.stringify(what))?.slice(1) ?? []))
      }
    }
  }
  // About 33 such notes pass the 65,536 characters after which an answer ends a second later,
  // while the 120 writes take at least 1.8 seconds.
  const note = 'x'.repeat(2000)
  const writing = (async () => {
    for (let n = 1; n <= 120; n++) {
      documents.set('categoryTeams/a', { n, note })
      await sleep(15)
      await nextTurn() // changes of one turn are told as one
    }
  })()
  await listen()
  expect(told.length).toBeLessThan(120)
  await writing
  const last = listen()
  // 80,000 characters pass that limit alone; otherwise the second answer could stay open and
  // `last` would not resolve.
  documents.set('categoryTeams/a', { n: 121, note: note.repeat(40) })
  await last
  // Noops are numbered too, so a gap or repeat of any array shows here.
  expect(numbers).toEqual(numbers.map((_, i) => i + 1))
  expect(told).toEqual(Array.from({ length: 122 }, (_, n) => String(n)))
})
