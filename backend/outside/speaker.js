// Speaks Vietnamese in a female voice, without any service: runs in a thread of its own, since it reckons for seconds.
import { parentPort } from 'node:worker_threads'
import { Mp3Encoder } from '@breezystack/lamejs'
import startSpeech from '@echogarden/espeak-ng-emscripten'

const SAMPLES = 22_050 // a second
const speech = await startSpeech()
const voice = await new speech.eSpeakNGWorker()
voice.set_voice('vi+f2')
voice.set_rate(160)

parentPort.on('message', ({ id, text }) => {
  const encoder = new Mp3Encoder(1, SAMPLES, 32)
  const parts = []
  voice.synthesize(text, (sound) => {
    if (sound) parts.push(Buffer.from(encoder.encodeBuffer(new Int16Array(sound.slice(0)))))
  })
  parts.push(Buffer.from(encoder.flush()))
  parentPort.postMessage({ id, mp3: Buffer.concat(parts).toString('base64') })
})
