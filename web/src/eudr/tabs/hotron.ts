export * from '#eudr/tabs/blending'
