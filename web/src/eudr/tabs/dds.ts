export * from '#eudr/tabs/dds'
