export * from '#eudr/tabs/xuatmu'
