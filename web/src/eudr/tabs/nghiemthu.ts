export * from '#eudr/tabs/nghiemthu'
