// The addresses that a build knows. The maker's domain is a reserved one: a release sets its own here.

export const buildConfig = Object.freeze({
  /** Serves the update manifest and the download page. */
  webOrigin: 'https://www.tingfan.example',
  membershipUrl: 'https://members.tingfan.example',
  /** Where an unpackaged build looks for the membership service; `npm start` runs the stand-in there. */
  developmentMembershipUrl: 'http://127.0.0.1:47831',
  /** The VodIvezi relay, through which the public chat reads a TikTok room and answers in it. */
  chatRelayHost: 'chat-relay.tingfan.example',
  /** The only hosts whose pages for paying and signing are opened. */
  paymentHosts: ['openapi.alipay.com'],
  /** Where a seller makes an API key. */
  providerKeyPages: {
    qwen: 'https://bailian.console.aliyun.com/cn-beijing/model/settings/api-key',
    volcengine: 'https://console.volcengine.com/speech/new/setting/apikeys',
  },
});
