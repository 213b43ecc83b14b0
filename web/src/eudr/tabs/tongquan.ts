export * from '#eudr/tabs/dashboard'
