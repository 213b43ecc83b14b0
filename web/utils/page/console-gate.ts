// The first import of a page: its console stays quiet unless the device key `debug` is "1".
// Warnings and errors always print.
import { deviceText } from '#utils/device-store'

if (deviceText('debug') !== '1') console.log = console.info = console.debug = () => {}
