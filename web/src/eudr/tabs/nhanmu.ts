export * from '#eudr/tabs/nhanmu'
