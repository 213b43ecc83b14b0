export * from '#eudr/tabs/containers'
