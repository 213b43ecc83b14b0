export * from '#eudr/tabs/plots'
