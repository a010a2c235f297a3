// Products and market rules pass through the same three states.

export const productStatusLabels = { draft: '草稿', approved: '已审批', disabled: '停用' } as const;
