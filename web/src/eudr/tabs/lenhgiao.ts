export * from '#eudr/tabs/delivery'
