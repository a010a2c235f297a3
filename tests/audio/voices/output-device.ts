// In a test's page: finds an audio output by its label.

export async function outputNamed(label: string): Promise<string> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.find((device) => device.kind === 'audiooutput' && device.label === label)!.deviceId;
}
