declare const self: ServiceWorkerGlobalScope
