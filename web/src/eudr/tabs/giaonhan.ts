export * from '#eudr/tabs/trucks'
