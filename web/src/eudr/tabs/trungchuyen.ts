export * from '#eudr/tabs/trungchuyen'
