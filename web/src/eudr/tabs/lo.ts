export * from '#eudr/tabs/lots'
