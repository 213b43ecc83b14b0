import '#diemdanh/guard/callbacks'
import '#diemdanh/guard/events'
import '#diemdanh/guard/sharing'

// On a developer's own machine the page can be tried as inside the Android application.
if (new URLSearchParams(location.search).has('dienthoai') && ['localhost', '127.0.0.1'].includes(location.hostname))
  (await import('#diemdanh/native-stand-in')).standIn()
