/** How loud it is at the microphone, ten times a second. Asks the person for it first. */
export async function followLevels(onLevel: (level: number) => void): Promise<() => void> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const audio = new AudioContext();
  const analyser = audio.createAnalyser();
  audio.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
    onLevel(Math.min(1, 5 * Math.sqrt(power)));
  }, 100);
  return () => {
    clearInterval(timer);
    void audio.close();
    for (const track of stream.getTracks()) track.stop();
  };
}
