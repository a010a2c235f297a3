// The hosts that the speech and text providers publish for their services.

export const PROVIDER_HOSTS = Object.freeze({
  dashscopeMainland: 'dashscope.aliyuncs.com',
  dashscopeInternational: 'dashscope-intl.aliyuncs.com',
  dashscopeUnitedStates: 'dashscope-us.aliyuncs.com',
  /** Every Alibaba Cloud workspace has its regional realtime host under this domain. */
  dashscopeWorkspaceSuffix: '.maas.aliyuncs.com',
  volcengineSpeech: 'openspeech.bytedance.com',
  deepseek: 'api.deepseek.com',
});
