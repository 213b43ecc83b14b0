export * from '#eudr/tabs/trace'
