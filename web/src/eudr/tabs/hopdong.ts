export * from '#eudr/tabs/orders'
