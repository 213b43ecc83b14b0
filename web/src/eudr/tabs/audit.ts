export * from '#eudr/tabs/audit'
