/** Each chirp's start and length in seconds, and the pitches that it glides through. */
const chirps = [
  { at: 0, length: 0.09, hertz: [2300, 3500, 2900] },
  { at: 0.13, length: 0.13, hertz: [2600, 3900, 3000] },
]

/** Plays a short bird call. The audio context is closed after it, because an open one keeps the sound device awake. */
export async function playNoticeSound(): Promise<void> {
  const audio = new AudioContext()
  const voice = new OscillatorNode(audio)
  const volume = new GainNode(audio, { gain: 0 })
  voice.connect(volume).connect(audio.destination)
  const start = audio.currentTime + 0.05
  for (const { at, length, hertz } of chirps) {
    voice.frequency.setValueCurveAtTime(hertz, start + at, length)
    volume.gain.setValueCurveAtTime([0, 0.16, 0.12, 0], start + at, length)
  }
  voice.start(start)
  voice.stop(start + 0.3)
  setTimeout(() => audio.close().catch(() => {}), 1000)
  await audio.resume()
}
