// Tells headphones and monitors from loudspeakers by their names.

/** Sellers abroad have these names in the language of their Windows. */
const HEADPHONES =
  /headphone|headset|耳[机機麦麥]|ヘッド[ホフセ]|イヤ[ホフ]|헤드[폰셋]|이어폰|auricular|casque|écouteur|kopfhörer|cuffie|fones? de ouvido|auscultador|наушник|หูฟัง|tai nghe|fon kepala/i;
const SPEAKERS =
  /speaker|扬声器|揚聲器|喇叭|スピーカー|스피커|altavo[cz]|haut-parleur|lautsprecher|altoparlant|alto-?falante|altifalante|динамик|ลำโพง|\bloa\b|pembesar suara/i;

/** "LG ULTRAGEAR (NVIDIA High Definition Audio)": the part in brackets is the graphics card's driver. */
const MONITORS = /(nvidia|amd) high definition audio|display audio|显示器?音频|hdmi/i;

export const isHeadphonesLabel = (label: string) => HEADPHONES.test(label);
export const isSpeakersLabel = (label: string) => SPEAKERS.test(label);

/** A socket for both is named after both. */
export const areHeadphones = (label: string) => isHeadphonesLabel(label) && !isSpeakersLabel(label);

/** Many have no loudspeakers, or are turned down: they may return an echo or not. */
export const isMonitor = (label: string) => MONITORS.test(label) && !isSpeakersLabel(label);
