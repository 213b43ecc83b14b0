export * from '#eudr/tabs/settings'
