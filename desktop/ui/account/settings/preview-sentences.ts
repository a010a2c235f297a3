// What a separate voice says in its preview.

export const previewSentences: ReadonlyMap<string, string> = new Map([
  ['zh', '欢迎来到今天的直播间。'],
  ['en', "Welcome to today's live stream."],
  ['de', 'Willkommen zu unserem heutigen Livestream.'],
  ['it', 'Benvenuti alla diretta di oggi.'],
  ['pt', 'Bem-vindos à transmissão ao vivo de hoje.'],
  ['es', 'Bienvenidos a la transmisión en vivo de hoy.'],
  ['ja', '今日のライブ配信へようこそ。'],
  ['id', 'Selamat datang di siaran langsung hari ini.'],
  ['ko', '오늘 라이브 방송에 오신 것을 환영합니다.'],
  ['fr', 'Bienvenue dans notre direct d’aujourd’hui.'],
  ['ru', 'Добро пожаловать на сегодняшнюю прямую трансляцию.'],
]);
