/*
 * Takes one attendance device through a loss of network: faces are enrolled online, two drawn
 * people are recorded offline, and their records must reach the backend afterwards. Then the same
 * device shows what happens to a colleague's waiting entries and to entries whose pictures the
 * browser has deleted. It is one long test in one browser context, so the saved faces, the queue
 * in IndexedDB and the list in localStorage carry over, and the steps can't change places. Results
 * are checked in the page's text and directly in the backend's documents.
 */
import { expect, test } from 'vitest'
import { type Checkin, CHECKINS } from '#records/checkins'
import { drawnCamera, drawnPeople } from './drawn-faces'
import { useSuite } from './journey'

const suite = useSuite()

test('without a network from the start: two people are known by their faces, and recorded once when it is back', async () => {
  const { documents } = suite.backend
  documents.set('categoryTeams/to-1', { name: 'Tổ 1' })
  // Empties the collection, so that the counts of 2 further down are this test's own records.
  for (const { id } of documents.list(CHECKINS)) documents.delete(`${CHECKINS}/${id}`)
  const first = await suite.open('/app-thoitiet', { as: 'doitruong', phone: true })
  const context = first.context()
  // An init script works on pages loaded after it, so the attendance page gets the drawn camera
  // and the one already open does not.
  await context.addInitScript(drawnCamera)
  await context.grantPermissions(['geolocation'])
  await context.setGeolocation({ latitude: 11.2375, longitude: 106.788, accuracy: 8 })
  const ready = (page = first) =>
    expect.poll(() => page.locator('#faceIdText').textContent(), { timeout: 60_000 }).toBe('Face ID Ready')

  await first.goto('/app-diemdanh')
  await ready()
  await first.evaluate(async (people) => {
    const page = globalThis as unknown as {
      extractFaceDescriptor: (picture: unknown) => Promise<number[]>
      saveFaceDescriptor: (id: string, name: string, code: string, descriptor: number[]) => Promise<unknown>
      cacheFaceModels: () => Promise<unknown>
    }
    // One person after the other: stand() draws each on the same canvas and returns it, so a
    // descriptor must be finished before the next face is drawn. The people come in as an argument
    // because this function runs in the browser and can't see the imports.
    for (const [id, looks] of Object.entries(people))
      await page.saveFaceDescriptor(`nv_${id}`, id, id, await page.extractFaceDescriptor(stand(looks)))
    await navigator.serviceWorker.ready // on a busy machine it takes longer than somebody waits behind the button
    await page.cacheFaceModels()
  }, drawnPeople)
  await first.locator('#teamFilter').selectOption('to-1')
  await expect.poll(() => first.locator('#offlineText').textContent(), { timeout: 60_000 }).toBe('Sẵn sàng')

  await context.setOffline(true)
  const fromWorker = await first.reload()
  expect(fromWorker!.headers()['content-security-policy']).toContain("script-src 'self'") // as the server gives it
  await ready()
  await first.getByRole('button', { name: 'Bắt đầu Camera' }).click()
  const video = first.locator('#cameraVideo')
  for (const [id, looks] of Object.entries(drawnPeople)) {
    await first.evaluate((person) => void stand(person), looks)
    // The stream brings at most ten frames a second, so a capture right after stand() could still
    // see the previous person. Drawn at -320, -180, the video's pixel (320, 180) lands on (0, 0),
    // where its red is compared.
    await first.waitForFunction(([red]) => {
      const pen = document.createElement('canvas').getContext('2d')!
      pen.drawImage(document.querySelector<HTMLVideoElement>('#cameraVideo')!, -320, -180) // the forehead
      return Math.abs(pen.getImageData(0, 0, 1, 1).data[0]! - red!) < 25
    }, looks.skin)
    // A video fires emptied when its source is taken away or loaded anew. The class keeps a trace
    // of that until the check after the loop.
    await video.evaluate((one) => one.addEventListener('emptied', () => one.classList.add('went-black')))
    await first.locator('#captureBtn').click()
    // The id stands in the message because it was saved as the name too, so a face taken for the
    // other person fails here.
    await first.locator('#resultModal').getByText(`${id}: sẽ gửi khi có mạng`).waitFor()
    await first.locator('#resultModal').getByText('Đóng', { exact: true }).click()
  }
  expect(await video.getAttribute('class')).toBeNull() // however often the page was drawn
  const left = Date.now()
  await first.close()

  await context.setOffline(false)
  const again = await context.newPage()
  await again.goto('/')
  await again.getByRole('link', { name: '2 lượt điểm danh chờ gửi' }).waitFor()
  await again.goto('/app-diemdanh')
  const stored = () => documents.list<Checkin>(CHECKINS).map(({ data }) => data)
  await expect.poll(() => stored().length).toBe(2)
  for (const { checkinTime, nearestLot, evidencePhotoUrl } of stored()) {
    // The record must carry the time of the capture, not the later time at which it was sent.
    expect(+(checkinTime as Date)).toBeLessThanOrEqual(left)
    expect([nearestLot?.farmName, evidencePhotoUrl]).toEqual(['Veloa', expect.stringContaining('evidence_')])
  }
  await expect.poll(() => again.locator('#offlineQueueBadge').count()).toBe(0)
  // Counted again once the queue's badge is gone: a second sending of the same entry would have
  // made it three.
  expect(stored()).toHaveLength(2)

  // Who works with the device next empties his own list, not his colleague's.
  await context.setOffline(true)
  await again.evaluate(async () => {
    const { saveToOfflineQueue } = globalThis as unknown as {
      saveToOfflineQueue: (type: string, picture: Blob) => Promise<unknown>
    }
    for (let count = 0; count < 2; count++) await saveToOfflineQueue('checkin', new Blob(['?']))
    const opening = indexedDB.open('diemdanh_offline')
    await new Promise((done) => (opening.onsuccess = done))
    const queue = opening.result.transaction('queue', 'readwrite').objectStore('queue')
    const cursor = queue.openCursor()
    // Awaiting this doesn't end the transaction: the promise continues within the success event,
    // and the update is placed while the transaction is still active. Waiting for something else
    // in between would let it finish.
    await new Promise((done) => (cursor.onsuccess = done))
    const colleague = { userId: 'dong-nghiep', userName: 'Trần Văn Bạn' }
    const saving = cursor.result!.update({ ...cursor.result!.value, ...colleague })
    await new Promise((done) => (saving.onsuccess = done))
    // A connection left open here could hold up the deleteDatabase further down.
    opening.result.close()
    // The list in localStorage names the owner as well, so its first entry changes hands together
    // with the one in the database.
    const [first, ...rest] = JSON.parse(localStorage['waiting:queue'] as string) as object[]
    localStorage['waiting:queue'] = JSON.stringify([{ ...first, ...colleague }, ...rest])
  })
  await again.locator('#offlineQueueBadge').click()
  await again.getByText('Tổng cộng: 2 mục').waitFor()
  await again.getByRole('button', { name: 'Xóa tất cả' }).click()
  const question = again.getByRole('alertdialog')
  await question.getByText('1 mục của Trần Văn Bạn vẫn được giữ lại').waitFor()
  await question.getByRole('button', { name: 'Xóa tất cả' }).click()
  // Of the two entries one is the colleague's, and it has to outlast the deletion.
  await expect.poll(() => again.locator('#offlineQueueCount').textContent()).toBe('1')

  // The browser needs room, and deletes the databases of the site.
  await again.evaluate(async () => {
    const { saveToOfflineQueue } = globalThis as unknown as {
      saveToOfflineQueue: (type: string, picture: Blob) => Promise<unknown>
    }
    await saveToOfflineQueue('checkin', new Blob(['?']))
    // localStorage stays as it is, so its list is what still tells that something was waiting.
    const deleting = indexedDB.deleteDatabase('diemdanh_offline')
    await new Promise((done) => (deleting.onsuccess = done))
  })
  await context.setOffline(false)
  await again.goto('/')
  await again.getByRole('link', { name: 'lượt điểm danh chờ gửi' }).click()
  const kept = () =>
    documents
      .list<Checkin>(CHECKINS, { where: [['checkinMethod', '==', 'OFFLINE_SYNC']] })
      .map(({ data }) => [data.adminVerifiedStatus, data.offlineSyncNote, data.teamLeaderId])
  const lost = 'Máy hết chỗ, trình duyệt đã xoá ảnh trước khi gửi'
  // The list held the colleague's entry and one of the signed-in user; a single record is
  // expected, under doitruong.
  await expect.poll(kept, { timeout: 30_000 }).toEqual([['PENDING', lost, 'doitruong']])
})
