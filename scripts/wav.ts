const HEADER = 44

/** Returns a mono 16-bit WAV file. `sampleAt` returns the sound, from -1 to 1, at a time in seconds. */
export function wav(rate: number, seconds: number, sampleAt: (time: number) => number): Buffer {
  const count = Math.round(rate * seconds)
  const file = Buffer.alloc(HEADER + 2 * count)
  file.write('RIFF', 0)
  file.writeUInt32LE(file.length - 8, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  // Uncompressed samples, one channel.
  file.writeUInt16LE(1, 20)
  file.writeUInt16LE(1, 22)
  file.writeUInt32LE(rate, 24)
  file.writeUInt32LE(2 * rate, 28)
  file.writeUInt16LE(2, 32)
  file.writeUInt16LE(16, 34)
  file.write('data', 36)
  file.writeUInt32LE(2 * count, 40)
  for (let i = 0; i < count; i++) file.writeInt16LE(Math.round(32_767 * sampleAt(i / rate)), HEADER + 2 * i)
  return file
}
