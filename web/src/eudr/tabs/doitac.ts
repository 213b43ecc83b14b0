export * from '#eudr/tabs/doitac'
