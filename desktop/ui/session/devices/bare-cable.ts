// Recognizes an output that nobody can hear in the seller's room, so that the microphone needs no echo canceller.

/**
 * As Windows names them, "CABLE Input (VB-Audio Virtual Cable)" or "扬声器 (VB-Audio Cable A)": the part in brackets stays
 * when the seller or a translation renames the first. Names with only "virtual" are often those of loudspeakers.
 */
const CABLE =
  /\bvb[- ]?(audio )?[\w -]*cable|\bcable(-[a-d])? in(put)?\b|\bvirtual (audio )?cable|\bblackhole\b|虚拟(声卡|音频线|线缆|音频电缆)/i;
/** A mixer can play on loudspeakers whatever it is given. */
const MIXER = /voicemeeter|matrix|混音|调音/i;

export const isBareCable = (label: string) => CABLE.test(label) && !MIXER.test(label);
